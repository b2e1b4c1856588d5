import { placeOf } from "./address.ts";
import { Icon, IconButton } from "./icon.tsx";
import { newTab } from "./keys.ts";
import type { Tab } from "./tab.ts";
import type { Workbench } from "./workbench.ts";

function titleOf({ address, content, page }: Tab): string {
  if (content.kind === "artifact") return content.name.replace(/\.html?$/, "");
  if (content.kind === "preview") return page.title || content.preview.artifact.title;
  if (address === "") return page.title && page.title !== page.url ? page.title : "New tab";
  // Until a page is there, the title is that of the one before.
  const isThere = page.url === address && !page.navigationError && page.title !== "about:blank";
  return (isThere && page.title) || placeOf(address);
}

export function TabStrip({ workbench }: { readonly workbench: Workbench }) {
  const { shown, tabs } = workbench;
  return (
    <div class="tabs">
      <div role="tablist" aria-label="Tabs">
        {tabs.map((tab) => (
          <div key={tab.id} class="tab" data-state={stateOf(tab)} data-shown={tab === shown || undefined}>
            <button
              type="button"
              role="tab"
              aria-selected={tab === shown}
              tabIndex={tab === shown ? 0 : -1}
              title={titleOf(tab)}
              onClick={() => workbench.show(tab)}
              onAuxClick={({ button }) => button === 1 && workbench.close(tab)}
              onKeyDown={(event) => {
                const by = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
                if (!by) return;
                workbench.step(by);
                document.querySelector<HTMLElement>("[role=tab][aria-selected=true]")?.focus();
              }}
            >
              {tab.content.kind !== "web" && <Icon of="artifact" />}
              <span>{titleOf(tab)}</span>
            </button>
            <IconButton icon="close" label={`Close ${titleOf(tab)}`} run={() => void workbench.close(tab)} />
          </div>
        ))}
      </div>
      <IconButton icon="add" label="New tab" run={() => newTab(workbench)} />
    </div>
  );
}

/** What the user should see of a tab without looking at it. */
function stateOf({ isClosing, isLoading, page, problem, questions }: Tab): string | undefined {
  if (isClosing) return "closing";
  if (questions.length > 0) return "asking";
  if (isLoading) return "loading";
  return problem || page.navigationError ? "failed" : undefined;
}
