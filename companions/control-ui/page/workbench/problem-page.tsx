/*
 * Explains why a tab has no page to show and offers a way on. The tab's own problem comes first,
 * then the navigation error put into words by `problemOf`, then a general text. Whether the tab
 * still has its surface decides what trying again means, and whether going back is offered.
 */
import { Button } from "../controls.tsx";
import { placeOf } from "./address.ts";
import type { NavigationError } from "./surface-events.ts";
import type { Problem, Tab } from "./tab.ts";
import type { Workbench } from "./workbench.ts";

/** Stands where a page can't be shown, says why, and what can be done about it. */
export function ProblemPage({ workbench, tab }: { readonly workbench: Workbench; readonly tab: Tab }) {
  const error = tab.page.navigationError;
  const { code, text, title } = tab.problem ?? (error ? problemOf(error) : NOTHING);
  // A surface that is there only has to reload. Without one there is nothing to act on, so the tab
  // is opened anew.
  const again = () => (tab.surface === "there" ? workbench.act(tab, "reload") : workbench.reopen(tab));
  return (
    <div class="problem-page" role="alert">
      <h1>{title}</h1>
      <p>{text}</p>
      {code && <p class="muted">{code}</p>}
      <div class="row">
        <Button look="main" run={again}>
          Try again
        </Button>
        {tab.surface === "there" && tab.page.canGoBack && (
          <Button run={() => workbench.act(tab, "back")}>Go back</Button>
        )}
      </div>
    </div>
  );
}

/**
 * It has no `code`, so the muted line below the text is left out.
 */
const NOTHING: Problem = { title: "There is nothing to see here", text: "The page has gone." };

function problemOf({ code, url }: NavigationError): Problem {
  const place = placeOf(url);
  // Adds the code to each explanation, so that the user can still read the exact error under the
  // plain words.
  const says = (title: string, text: string): Problem => ({ title, text, code });
  if (code === "ERR_NAME_NOT_RESOLVED") {
    return says(`Nobody knows ${place}`, "Look for a slip in the address, or at your connection.");
  }
  if (code === "ERR_INTERNET_DISCONNECTED") {
    return says("You are offline", "The page can be loaded when this computer has a connection again.");
  }
  if (code === "ERR_CONNECTION_REFUSED") {
    return says(`${place} does not answer`, "Nobody listens at this address right now.");
  }
  // Matches anywhere in the code, so ERR_TIMED_OUT and ERR_CONNECTION_TIMED_OUT both end here.
  if (/TIMED_OUT/.test(code)) return says(`${place} takes too long`, "It may be busy, or out of reach.");
  // The `^` binds only to the first half: ERR_CERT_DATE_INVALID matches at its start,
  // ERR_SSL_PROTOCOL_ERROR by the SSL within.
  if (/^ERR_CERT|SSL/.test(code)) {
    return says(`${place} can't prove who it is`, "Somebody may be listening in, so the page stays closed.");
  }
  if (code === "ERR_TOO_MANY_REDIRECTS") {
    return says(`${place} goes round in circles`, "It passes every visitor on, and never arrives.");
  }
  if (code === "ERR_FILE_NOT_FOUND") {
    return says("This page is no longer there", "A site had made it for the moment. Open it there again.");
  }
  if (code === "ERR_BLOCKED_BY_CLIENT" || code === "ERR_UNSAFE_PORT")
    return says("This page is kept closed", "Pages may not reach this address.");
  // Takes every code not named above, such as ERR_CONNECTION_RESET, so a new code needs no change
  // here to be shown.
  return says(`${place} could not be loaded`, "The connection broke off, or the load was stopped.");
}
