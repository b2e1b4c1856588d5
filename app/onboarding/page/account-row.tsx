/*
 * Draws the sign-in part of the set-up page from what `accountView` derives of the snapshot, and
 * hands each press to `setup`. A sign-in failure takes the place of the state text.
 */
import { accountView } from "./account.ts";
import { Button } from "./parts.tsx";
import type { SetupProps } from "./setup-page.tsx";

/** The other way to a model service: the maker's account. */
export function AccountRow({ setup }: SetupProps) {
  const { desktopMessage } = setup.texts;
  const { login, canLogIn, canCancel, canContinue, status, name } = accountView(setup.account);
  // Without a status there is no text at all. An empty name is filtered out, so the status stands
  // alone, with no trailing dot.
  const state = status && [desktopMessage(status), name].filter(Boolean).join(" · ");
  return (
    <div class="account">
      <Button id="log-in" isOff={!canLogIn} onPress={() => setup.logIn()}>
        {desktopMessage(login)}
      </Button>
      {canCancel && <Button onPress={() => setup.cancelLogin()}>{desktopMessage("common.cancel")}</Button>}
      {canContinue && (
        <Button
          look="main"
          isOff={setup.isContinuing || setup.isSubmitting}
          onPress={() => setup.continueWithAccount()}
        >
          {desktopMessage("onboarding.account.continueAccount")}
        </Button>
      )}
      <p class="state" role="status">
        {setup.accountFailure ? desktopMessage(setup.accountFailure) : state}
      </p>
    </div>
  );
}
