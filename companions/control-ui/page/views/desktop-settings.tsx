/*
 * Shows the desktop's preferences and saves a choice as soon as it is made. Saving goes through
 * `tell`, which waits for the outcome, writes it to the status line and raises `saves`. That
 * counter is what `useAnswer` gets beside the question, so the preferences shown are those the
 * desktop reports after the save, not what was picked.
 */
import { useState } from "preact/hooks";
import { Choice, Facts, Field, messageOf, Section, useAnswer } from "../controls.tsx";
import { chooseTheme, chosenTheme, THEMES } from "../theme.ts";
import type { ViewProps } from "../views.ts";

interface Preferences {
  readonly mainWindowCloseBehavior: string;
  readonly workbenchPreviewMode: string;
  /**
   * Only decides whether the note beneath the previews is shown; the choice itself stays usable.
   */
  readonly workbenchPreviewForcedOffline: boolean;
  readonly canRunInBackground: boolean;
}

const CLOSE = { background: "Keep running in the background", quit: "Quit", ask: "Ask every time" };
const PREVIEW = { full: "With network access", offline: "Offline" };

/** Window, theme and language: what belongs to the desktop rather than to the gateway. Each choice is saved at once. */
export function DesktopSettingsView({ desktop }: ViewProps) {
  const [saves, setSaves] = useState(0);
  const [answer, setAnswer] = useState({ text: "", isError: false });
  const { value: preferences, error } = useAnswer(
    () => desktop.call<Preferences>("getDesktopPreferences"),
    saves,
  );
  // Asked apart from the preferences and without the counter. The view does not wait for it and
  // appears as soon as the preferences are there.
  const { value: locale } = useAnswer(() => desktop.call<string>("getOsLocale"));
  // Catches a failed save itself, which is why its callers can drop the promise with `void`.
  const tell = async (saving: Promise<unknown>) => {
    try {
      await saving;
      setAnswer({ text: "Saved.", isError: false });
    } catch (failure) {
      setAnswer({ text: messageOf(failure), isError: true });
    }
    // Reads the preferences again, also after a choice that was refused.
    setSaves((count) => count + 1);
  };
  // Takes the name first and the value later, to fit what Choice calls. Picking "quit" for
  // `mainWindowCloseBehavior` sends { mainWindowCloseBehavior: "quit" } and leaves the other
  // preferences out.
  const prefer = (name: keyof Preferences) => (value: string) =>
    void tell(desktop.call("saveDesktopPreferences", { [name]: value }));
  // The early returns stand below every hook, since hooks must run in the same order on each
  // render.
  if (error) return <p class="error">{error}</p>;
  if (!preferences) return null;
  const { canRunInBackground, mainWindowCloseBehavior, workbenchPreviewMode } = preferences;
  return (
    <>
      <Section title="Window">
        <Field
          for="close"
          label="Closing the window"
          note={!canRunInBackground && "Without a tray, this system has no place to keep running in."}
        >
          <Choice
            id="close"
            value={mainWindowCloseBehavior}
            options={canRunInBackground ? CLOSE : { quit: CLOSE.quit }}
            choose={prefer("mainWindowCloseBehavior")}
          />
        </Field>
        <Field for="theme" label="Theme">
          <Choice
            id="theme"
            value={chosenTheme()}
            options={THEMES}
            choose={(source) => void tell(chooseTheme(desktop, source))}
          />
        </Field>
      </Section>
      <Section title="Web pages">
        <Field
          for="previews"
          label="Previews"
          note={
            preferences.workbenchPreviewForcedOffline && "Whoever manages this computer keeps them offline."
          }
        >
          <Choice
            id="previews"
            value={workbenchPreviewMode}
            options={PREVIEW}
            choose={prefer("workbenchPreviewMode")}
          />
        </Field>
      </Section>
      <Section title="Language">
        <Facts of={{ "The desktop speaks": locale }} />
      </Section>
      <p role="status" class={answer.isError ? "error" : "muted"}>
        {answer.text}
      </p>
    </>
  );
}
