/** The small parts that all views are made of. */
import type { ButtonHTMLAttributes, ComponentChildren } from "preact";
import { useEffect, useState } from "preact/hooks";

type Children = { readonly children?: ComponentChildren };

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** Data as text, for users who look behind the scenes. Tokens are hidden, as others may see the screen. */
export function printed(data: unknown, indent = 0): string {
  const hide = (key: string, value: unknown) => (/token$/i.test(key) && value ? "…" : value);
  return data === undefined ? "" : JSON.stringify(data, hide, indent);
}

export function Section({ title, children }: { readonly title: string } & Children) {
  return (
    <section aria-label={title}>
      <h2>{title}</h2>
      {children}
    </section>
  );
}

export function Facts({ of }: { readonly of: Readonly<Record<string, ComponentChildren>> }) {
  return (
    <dl class="facts">
      {Object.entries(of).map(([name, value]) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd>{value ?? "–"}</dd>
        </div>
      ))}
    </dl>
  );
}

interface ButtonProps extends Omit<ButtonHTMLAttributes, "onClick" | "type"> {
  readonly look?: "main";
  readonly disabled?: boolean;
  /** A failure is shown beside the button. */
  readonly run: () => unknown;
}

/**
 * A button that does one thing at a time. It keeps the focus while it works, which a disabled one would lose. The second press of
 * a double click does nothing, and doesn't give it the focus: that press was meant for what stood there before.
 */
export function Button({ look, disabled, run, children, ...rest }: ButtonProps) {
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState("");
  const press = async () => {
    if (isBusy || disabled) return;
    setBusy(true);
    setError("");
    try {
      await run();
    } catch (failure) {
      setError(messageOf(failure));
    }
    setBusy(false);
  };
  return (
    <>
      <button
        type="button"
        class={look}
        aria-disabled={isBusy || disabled}
        onMouseDown={(event) => event.detail > 1 && event.preventDefault()}
        onClick={(event) => event.detail < 2 && press()}
        {...rest}
      >
        {children}
      </button>
      {error && (
        <span class="error" role="alert">
          {error}
        </span>
      )}
    </>
  );
}

interface FieldProps extends Children {
  /** The id of the control among the children. */
  readonly for: string;
  readonly label: string;
  readonly note?: ComponentChildren;
}

/** The control among the children names its note in `aria-describedby`, so that a screen reader reads it too. */
export function Field({ for: id, label, note, children }: FieldProps) {
  return (
    <div class="field">
      <label for={id}>{label}</label>
      {children}
      {note && <small id={`${id}-note`}>{note}</small>}
    </div>
  );
}

interface ChoiceProps {
  readonly id: string;
  readonly value: string;
  /** The words for each value. */
  readonly options: Readonly<Record<string, string>>;
  readonly choose?: (value: string) => void;
}

export function Choice({ id, value, options, choose }: ChoiceProps) {
  return (
    <select
      id={id}
      name={id}
      value={value}
      aria-describedby={`${id}-note`}
      onInput={({ currentTarget }) => choose?.(currentTarget.value)}
    >
      {Object.entries(options).map(([each, words]) => (
        <option key={each} value={each}>
          {words}
        </option>
      ))}
    </select>
  );
}

/** Asks when the view opens, and again whenever `key` changes. The last answer stays until there is a newer one. */
export function useAnswer<T>(ask: () => Promise<T>, key: unknown = null) {
  const [answer, setAnswer] = useState<{ readonly value?: T; readonly error?: string }>({});
  useEffect(() => {
    let isCurrent = true;
    const take = (next: typeof answer) => isCurrent && setAnswer(next);
    ask().then(
      (value) => take({ value }),
      (error) => take({ error: messageOf(error) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [key]);
  return answer;
}
