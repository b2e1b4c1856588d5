/*
 * Shows the account and lets the user sign in, see the balance, choose whose models the agent uses
 * and try them with a question. AccountView reads the account once for all sections and gives each
 * of them the same ask, which passes operations to the desktop and turns failures into readable
 * words. The sections change nothing in the account themselves: they send an operation and draw
 * what the account state says. The trial question goes another way, by HTTP, and streams its
 * answer into the page.
 */
import { useState } from "preact/hooks";
import {
  type AccountState,
  hasModels,
  type MediaKind,
  reason,
  type Source,
  timeOf,
  useAccount,
  usesThisAccount,
} from "../account.ts";
import { Button, Choice, Facts, Field, messageOf, Section } from "../controls.tsx";
import type { ViewProps } from "../views.ts";
import "./account.css";

interface AccountProps extends ViewProps {
  readonly account: AccountState;
  /** Asks the desktop. Fails with words for the user. */
  readonly ask: (operation: string, ...arguments_: readonly unknown[]) => Promise<void>;
}

/** Who is signed in, what is left to spend, and whose models the agent uses. */
export function AccountView(props: ViewProps) {
  const { desktop } = props;
  const { account, error } = useAccount(desktop);
  if (error) return <p class="error">{reason(error)}</p>;
  if (!account) return null;
  const ask = async (operation: string, ...arguments_: readonly unknown[]) => {
    try {
      await desktop.call(operation, ...arguments_);
    } catch (failure) {
      throw new Error(reason(messageOf(failure)));
    }
  };
  // From here on the account is known to be there, so the sections below need no check for null.
  // The new ask comes after the spread and would replace a property of that name.
  const own = { ...props, account, ask };
  // The offer needs all three: an activation to answer, models that can be used, and an agent that
  // isn't using this account already. The balance needs a profile. The other sections are drawn in
  // every state.
  return (
    <>
      {account.primaryActivation && hasModels(account) && !usesThisAccount(account) && <Offer {...own} />}
      <SignIn {...own} />
      {account.profile && <Wallet {...own} />}
      <Models {...own} />
      <Question {...own} />
    </>
  );
}

/** Comes once after a sign-in. */
function Offer({ account: { primaryActivation }, ask }: AccountProps) {
  // Accepting hands back the whole activation, while declining needs just its id.
  return (
    <section class="offer" aria-label="An offer">
      <p>
        <strong>You are signed in.</strong> Shall your agent use the models of your account from now on?
      </p>
      <div class="row">
        <Button look="main" run={() => ask("selectAccountSource", "account", primaryActivation)}>
          Use my account
        </Button>
        <Button run={() => ask("cancelAccountPrimaryActivation", primaryActivation?.id)}>Not now</Button>
      </div>
    </section>
  );
}

/**
 * What the sign-in section says about a state: the mood goes into a data attribute for styling,
 * the word is the prominent line, and the text is the muted one below it.
 */
interface Told {
  readonly mood: "good" | "wait" | "bad" | "none";
  readonly word: string;
  readonly text: string;
}

function told({ errorCode, loginExpiresAt, profile, status }: AccountState): Told {
  // Ends in a space so that it can stand directly before another sentence, and is empty without an
  // error. The states that show it alone trim that space off.
  const why = errorCode === null ? "" : `${reason(errorCode)} `;
  // There is no default, so a new status needs a case of its own here. Without one, told() would
  // return undefined and SignIn would fail when it takes the result apart.
  switch (status) {
    case "signed_out": {
      const text = "With an account, your agent uses models without a key of your own.";
      return { mood: "none", word: "Not signed in", text: why + text };
    }
    case "authorizing": {
      // With a time the sentence ends like "It waits until 14:05.", without one it is just "It
      // waits."
      const time = loginExpiresAt === null ? "" : ` until ${timeOf(loginExpiresAt)}`;
      const text = `Your browser asks whether this computer may use your account. It waits${time}.`;
      return { mood: "wait", word: "Waiting for your answer", text: why + text };
    }
    case "verifying":
      return { mood: "wait", word: "Signing in…", text: "The account service is checking your sign-in." };
    case "signed_in":
      // The name falls back on an empty string as well as on a missing profile, which ?? would not
      // do. The phone number may be empty, as the line below the name can do without it.
      return { mood: "good", word: profile?.displayName || "Signed in", text: profile?.maskedPhone ?? "" };
    case "unverified": {
      const text = "You are still signed in, and the next check comes by itself.";
      return { mood: "wait", word: profile?.displayName || "Signed in", text: why + text };
    }
    case "reauth_required":
      return { mood: "bad", word: "Please sign in again", text: why.trim() };
    case "storage_unavailable":
      return { mood: "bad", word: "Your sign-in can't be read", text: why.trim() };
  }
}

function SignIn({ account, ask }: AccountProps) {
  const { mood, word, text } = told(account);
  const { errorCode, pendingRevocation, status } = account;
  const act = (action: string) => () => ask("accountAction", action);
  // In these three states a login may be offered. The check below takes one case out again: when
  // the stored sign-in could not be read, a restart is offered in its place. With any other error
  // code, storage_unavailable still gets the login button.
  const canSignIn = ["signed_out", "reauth_required", "storage_unavailable"].includes(status);
  // The file of the sign-in is there and may be fine, but the desktop reads it only when it starts.
  const needsStart = status === "storage_unavailable" && errorCode === "ACCOUNT_STORAGE_UNAVAILABLE";
  return (
    <Section title="Sign-in">
      <div role="status">
        <p class="state who" data-mood={mood}>
          {word}
        </p>
        <p class="muted">{text}</p>
      </div>
      <div class="row">
        {canSignIn && !needsStart && (
          <Button look="main" run={act("login")}>
            Sign in with your browser
          </Button>
        )}
        {needsStart && (
          <Button look="main" run={() => ask("restartApp")}>
            Start Pellowmarsh again
          </Button>
        )}
        {status === "authorizing" && (
          <>
            <Button look="main" run={act("reopen")}>
              Show the question again
            </Button>
            <Button run={act("cancel")}>Cancel</Button>
          </>
        )}
        {status === "unverified" && (
          <Button look="main" run={act("refresh")}>
            Try again now
          </Button>
        )}
        {status === "signed_in" && (
          <Button run={() => ask("openAccountLink", "account")}>Open your account</Button>
        )}
        {["verifying", "signed_in", "unverified"].includes(status) && (
          <Button run={act("logout")}>Sign out</Button>
        )}
      </div>
      {pendingRevocation && (
        <small>An earlier sign-in will be ended at the account service as soon as that answers.</small>
      )}
    </Section>
  );
}

function Wallet({ account, ask }: AccountProps) {
  const { wallet, walletErrorCode, walletStatus } = account;
  // Without a wallet both are undefined, so the amount and its details are left out while the
  // buttons stay.
  const { balances, currency } = wallet ?? {};
  const rows = {
    Recharged: balances?.recharge,
    Bonus: balances?.bonus,
    Held: balances?.frozen,
    Owed: balances?.debt,
  };
  // Leaves out what is zero: "0.00" becomes 0 and goes, "3.50" stays. Without balances each amount
  // is undefined, becomes NaN and passes this filter, but then the list isn't drawn at all.
  const shown = Object.entries(rows).filter(([, amount]) => Number(amount) !== 0);
  return (
    <Section title="Balance">
      {balances && (
        <>
          <p class="balance">
            {balances.available} <small>{currency}</small>
          </p>
          <Facts of={Object.fromEntries(shown)} />
        </>
      )}
      {walletStatus === "loading" && <p class="muted">Loading…</p>}
      {walletErrorCode && (
        <p class="error">
          {reason(walletErrorCode)} {wallet && `This was your balance at ${timeOf(wallet.asOf)}.`}
        </p>
      )}
      <div class="row">
        <Button run={() => ask("openAccountLink", "recharge")}>Recharge</Button>
        <Button run={() => ask("openAccountLink", "usage")}>What you have used</Button>
        <Button run={() => ask("accountAction", "refresh")}>Refresh</Button>
      </div>
    </Section>
  );
}

const OWN = "My own provider";
const ACCOUNT = "My account";

function Models(props: AccountProps) {
  const { account, ask } = props;
  const { mediaSources, source } = account;
  const [problem, setProblem] = useState("");
  // The choices below call this with void, so no caller would catch a failure. It is caught here
  // and shown under the choices, and a message from an earlier attempt is cleared first.
  const choose = async (operation: string, ...arguments_: readonly unknown[]) => {
    setProblem("");
    await ask(operation, ...arguments_).catch((error) => setProblem(messageOf(error)));
  };
  const isReady = hasModels(account);
  /** The account is offered once it has models, and stays in the list where it was chosen before. */
  const options = (chosen: string) => ({
    manual: OWN,
    ...((isReady || chosen === "account") && { account: ACCOUNT }),
  });
  // One row for each kind of media. The kind serves as the id that ties label and choice together,
  // as the key into mediaSources, and as the first argument of the operation. "inherit" is offered
  // here and not for the main source, which has nothing to follow.
  const media = (kind: MediaKind, label: string) => (
    <Field for={kind} label={label}>
      <Choice
        id={kind}
        value={mediaSources[kind]}
        options={{ inherit: "Like everything else", ...options(mediaSources[kind]) }}
        choose={(choice) => void choose("selectAccountMediaSource", kind, choice)}
      />
    </Field>
  );
  return (
    <Section title="Models">
      <p>Whose models does your agent use?</p>
      <Field
        for="source"
        label="For its work"
        note={source === "manual" ? <ProviderLink /> : "Your balance pays for it."}
      >
        <Choice
          id="source"
          value={source}
          options={options(source)}
          choose={(choice) => void choose("selectAccountSource", choice as Source)}
        />
      </Field>
      {media("image", "For pictures")}
      {media("video", "For videos")}
      {problem && (
        <p class="error" role="alert">
          {problem}
        </p>
      )}
      <Key {...props} />
    </Section>
  );
}

const ProviderLink = () => (
  <>
    You set it up under <a href="/settings">Model service</a>.
  </>
);

/** Whether the account's models can be used, and what helps when not. */
function Key({ account, ask }: AccountProps) {
  const [isProven, setProven] = useState(false);
  const { errorCode, keyStatus, source, status } = account;
  const act = (action: string) => () => ask("accountAction", action);
  // The sign-in is checked first, then whose account was chosen, then the key, so each later step
  // can rely on the earlier ones. Signed out with a provider of one's own, the agent isn't
  // affected and a hint is enough. With the account as source it is an error, except during
  // verifying, when nothing is shown.
  if (status !== "signed_in") {
    if (source === "manual") return <small>Sign in to choose your account here.</small>;
    if (status === "verifying") return null;
    // Fills the gap in the sentence below: an unverified sign-in waits for the service, and each
    // other state that gets here waits for the user.
    const until = status === "unverified" ? "the account service answers" : "you sign in";
    return <p class="error">Your agent has no model until {until}. You can also choose your own provider.</p>;
  }
  if (source === "account" && !usesThisAccount(account)) {
    return (
      <div class="row">
        <p class="error">You chose another account than the one that is signed in now.</p>
        <Button look="main" run={() => ask("selectAccountSource", "account")}>
          Use this one
        </Button>
      </div>
    );
  }
  if (keyStatus === "loading") return <p class="muted">The account's models are being made ready…</p>;
  if (keyStatus !== "ready") {
    return (
      <>
        <p class="error">{reason(errorCode ?? "ACCOUNT_MODEL_UNAVAILABLE")}</p>
        <div class="row">
          <Button look="main" run={act("retry-key")}>
            Try again
          </Button>
          <Button run={() => ask("openAccountLink", "account")}>Open your account</Button>
        </div>
      </>
    );
  }
  // Takes back an earlier success before testing again. When the test fails, the await throws and
  // the last line isn't reached, so the text stays at "ready" and the failure goes on to the
  // button. The second pair of brackets is needed because act() returns a function.
  const prove = async () => {
    setProven(false);
    await act("test")();
    setProven(true);
  };
  return (
    <div class="row">
      <span class="state" data-mood="good">
        {isProven ? "Your account's models have answered." : "Your account's models are ready."}
      </span>
      <Button run={prove}>Test them</Button>
    </div>
  );
}

/** Asks a model the way the agent does: through the gateway. */
function Question({ gateway }: AccountProps) {
  // The answer grows while it arrives, and is emptied at the start of each question.
  const [answer, setAnswer] = useState("");
  const [question, setQuestion] = useState("What will the weather be?");
  const isReady = gateway.connection?.status === "ready";
  // Not the ask that the other sections use: this one posts to an address of the page's own origin
  // and doesn't go through the bridge.
  const ask = async () => {
    setAnswer("");
    const response = await fetch("/api/companion/ask", {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ question }),
    });
    // A refusal is read as JSON, and its error text becomes the message of the failure. This has
    // to happen before the body is read as a stream, since a body can be consumed just once.
    if (!response.ok || !response.body) throw new Error((await response.json()).error);
    // Decoding as a stream keeps a character whole when its bytes arrive in two chunks.
    const reader = response.body.pipeThrough(new TextDecoderStream()).getReader();
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      // Taken into a constant of this round, because the update below may run after part has moved
      // on to the next piece.
      const { value } = part;
      // Adds to the current text and not to answer, which this function still holds as it was when
      // the button was pressed. "It " followed by "rains" gives "It rains"; adding to answer would
      // lose the earlier pieces.
      setAnswer((text) => text + value);
    }
  };
  return (
    <Section title="Try it">
      <p>Your agent passes a question on to the model, and shows the answer as it comes.</p>
      <div class="row">
        <input
          type="text"
          class="question"
          aria-label="Your question"
          value={question}
          onInput={({ currentTarget }) => setQuestion(currentTarget.value)}
        />
        <Button disabled={!isReady} run={ask}>
          Ask
        </Button>
      </div>
      <p id="answer" aria-live="polite">
        {answer}
      </p>
    </Section>
  );
}
