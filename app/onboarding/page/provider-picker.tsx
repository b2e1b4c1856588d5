/*
 * Shows the chosen model service on a button and, while open, the services to choose from, grouped
 * below it. Whether the list is open and which service is chosen live in Setup, whose methods
 * change them and redraw. Only the focused option is kept elsewhere, in the DOM, where moveInList
 * reads and moves it. Pointer or focus events outside the picker close the list through a listener
 * on the document.
 */
import { useEffect, useRef } from "preact/hooks";
import type { ScriptMessageKey } from "../onboarding-messages.ts";
import { currentProvider, PROVIDER_GROUPS, type ProviderGroup, providerGroupFor } from "./form.ts";
import { CHECK, CHEVRON, Icon } from "./parts.tsx";
import type { Setup } from "./setup.ts";
import type { SetupProps } from "./setup-page.tsx";

const GROUP_TEXTS: Readonly<Record<ProviderGroup, ScriptMessageKey>> = {
  recommended: "providerGroupRecommended",
  cloud: "providerGroupCloud",
  local: "providerGroupLocal",
};

export function ProviderPicker({ setup }: SetupProps) {
  // Setup changes its fields in place and stays the same object, so isOpen has to be its own
  // dependency of the effect below. With setup alone, opening the list would not run the effect
  // again.
  const { data, form, isProviderListOpen: isOpen, texts } = setup;
  const picker = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!isOpen) return;
    const closeOutside = ({ target }: Event) => {
      // The picker wraps the button as well as the list. If a press on the button counted as
      // outside, it would close the list here and the click that follows would open it again.
      if (!picker.current?.contains(target as Node)) setup.toggleProviderList(false);
    };
    // The focus can also leave the list by keyboard. What it goes to must not lie under the list.
    for (const event of ["pointerdown", "focusin"]) document.addEventListener(event, closeOutside);
    return () => {
      for (const event of ["pointerdown", "focusin"]) document.removeEventListener(event, closeOutside);
    };
  }, [isOpen, setup]);
  return (
    <div class="field picker" ref={picker}>
      <span class="label" id="provider-label">
        {texts.desktopMessage("onboarding.nav.provider.title")}
      </span>
      <button
        type="button"
        id="provider"
        class="control"
        role="combobox"
        aria-haspopup="listbox"
        aria-expanded={isOpen}
        aria-controls="provider-list"
        aria-labelledby="provider-label"
        onClick={() => setup.toggleProviderList()}
        onKeyDown={(event) => {
          // Passing true makes ArrowDown on an open list keep it open and move the focus into it,
          // where a plain toggle would close it. Escape on a closed list falls through to the
          // return and keeps its usual effect.
          if (event.key === "ArrowDown") setup.toggleProviderList(true);
          else if (event.key === "Escape" && isOpen) setup.toggleProviderList(false);
          else return;
          event.preventDefault();
        }}
      >
        {currentProvider(form, data).label}
        <Icon path={CHEVRON} />
      </button>
      {isOpen && <ProviderList setup={setup} />}
    </div>
  );
}

function ProviderList({ setup }: SetupProps) {
  const { data, form, texts } = setup;
  // Groups keep the order of PROVIDER_GROUPS, and entries keep their order within data.providers.
  // A group without entries is dropped, so no heading stands alone.
  const groups = PROVIDER_GROUPS.map((group) => ({
    group,
    entries: data.providers.filter((entry) => providerGroupFor(entry) === group),
  })).filter(({ entries }) => entries.length > 0);
  return (
    <div
      id="provider-list"
      role="listbox"
      aria-labelledby="provider-label"
      onKeyDown={(event) => moveInList(event, setup)}
    >
      {groups.map(({ group, entries }) => (
        // biome-ignore lint/a11y/useSemanticElements: a listbox has no element for its groups.
        <div key={group} role="group" aria-labelledby={`provider-group-${group}`}>
          <p id={`provider-group-${group}`}>{texts.fmt(GROUP_TEXTS[group])}</p>
          {entries.map(({ id, label }) => (
            <button
              type="button"
              key={id}
              role="option"
              tabIndex={-1}
              aria-selected={id === form.provider}
              onClick={() => setup.selectProvider(id)}
            >
              {label}
              {id === "cindervault" && <span class="badge">{texts.fmt("limitedFreeBadge")}</span>}
              {id === form.provider && <Icon path={CHECK} />}
            </button>
          ))}
        </div>
      ))}
    </div>
  );
}

/** The arrows go through all groups as one list. A letter goes to the next service that begins with it. */
function moveInList(event: KeyboardEvent & { readonly currentTarget: HTMLElement }, setup: Setup): void {
  const { currentTarget, key } = event;
  const options = [...currentTarget.querySelectorAll<HTMLElement>("[role=option]")];
  // This is -1 when no option has the focus. ArrowDown then goes to the first option and ArrowUp
  // to the button.
  const at = options.indexOf(document.activeElement as HTMLElement);
  const startsWith = (option: HTMLElement) => option.textContent?.toLowerCase().startsWith(key.toLowerCase());
  const next = (): HTMLElement | null | undefined => {
    if (key === "ArrowDown") return options[at + 1];
    if (key === "ArrowUp") return options[at - 1] ?? document.getElementById("provider");
    if (key === "Home") return options[0];
    if (key === "End") return options.at(-1);
    // The search starts after the current option and wraps round, with the current one last. With
    // four options and at = 1 the order is 2, 3, 0, 1, so pressing the same letter again steps
    // through its matches.
    return [...options.slice(at + 1), ...options.slice(0, at + 1)].find(startsWith);
  };
  // Enter and space are left to the option's own click. Tab moves the focus on, and the focusin
  // listener then closes the list.
  if (key === "Escape") setup.leaveProviderList();
  else if (["Enter", " ", "Tab"].includes(key) || event.ctrlKey || event.metaKey || event.altKey) return;
  else next()?.focus();
  event.preventDefault();
}
