/**
 * The reference column: every key exists in English, and the compiler asks for it in Chinese. It doesn't ask for the other languages:
 * their users read English where a text is missing.
 */
export const en = {
  "common.cancel": "Cancel",
  "account.recoveryTitle": "Reset local sign-in?",
  "account.recoveryMessage": "Local sign-in information cannot be restored.",
  "account.recoveryDetail":
    "The current credentials will be backed up before resetting sign-in and opening the browser for authorization. Your conversations, model settings and website account balance will be kept.",
  "account.recoveryConfirm": "Back up and authorize again",
  "menu.edit": "Edit",
  "menu.view": "View",
  "menu.reload": "Reload",
  "menu.forceReload": "Force Reload",
  "menu.window": "Window",
  "menu.checkForUpdates": "Check for Updates…",
  "menu.relaunchToUpdate": "Relaunch to Update",
  "menu.downloadDiagnostics": "Download Diagnostics…",
  "tray.open": "Open Pellowmarsh",
  "tray.running": "Pellowmarsh is running in the background",
  "tray.quit": "Quit Pellowmarsh",
  "tray.backgroundTitle": "Pellowmarsh is still running",
  "tray.backgroundDetail":
    "Tasks, schedules, and connected channels continue in the background. Open or quit Pellowmarsh from the system tray.",
  "closePrompt.title": "Close window?",
  "closePrompt.message": "Keep tasks and web pages open by running in the background.",
  "closePrompt.active": "Keep tasks running in the background, or quit to stop them.",
  "closePrompt.unknown": "Keep running in the background. Quitting may interrupt tasks.",
  "closePrompt.background": "Run in background",
  "closePrompt.cancel": "Cancel",
  "closePrompt.remember": "Remember my choice",
  "quit.title": "Quit Pellowmarsh?",
  "quit.active": "Quitting will stop running tasks.",
  "quit.unknown": "Task status is unavailable. Quitting may interrupt running tasks.",
  "quit.pagesDetail": "Quitting will close open web pages ({count}). Unsaved changes may be lost.",
  "quit.keepRunning": "Cancel",
  "quit.confirm": "Quit",
  "quit.exiting": "Quitting Pellowmarsh…",
  "quit.saving": "Saving configuration before quitting…",
  "quit.migrating": "Finishing data migration before quitting…",
  "quit.cleaning": "Finishing data cleanup before quitting…",
  "quit.updating": "Waiting for the update to finish…",
  "quit.legacy": "Waiting for an older Gateway to finish its tasks…",
  "quit.terminating": "Terminating unresponsive processes…",
  "quit.failed": "Quit failed: the local Gateway has not stopped safely",
  "quit.failedDetail":
    "Pellowmarsh has stopped accepting desktop operations. Try Quit again to retry stopping its local processes.",
  "quit.accountFailed": "Quit paused: account data is still being saved",
  "quit.accountFailedDetail":
    "Pellowmarsh kept running to preserve your sign-in. Wait a moment, then try Quit again.",
  "quit.manualRecovery": "Quit failed: process cleanup needs manual recovery",
  "quit.manualRecoveryDetail":
    "The Gateway has exited, but Pellowmarsh could not confirm that all task processes stopped. Retrying cannot safely identify those processes. Save your work in other apps, then sign out of Windows or restart Windows before reopening Pellowmarsh.",
  "launch.alreadyRunningTitle": "Pellowmarsh is already running",
  "launch.alreadyRunningMessage":
    "Another Pellowmarsh window is already open on this machine. Bringing it to the front.",
  "boot.profile": "Preparing desktop profile",
  "boot.settings": "Waiting until your settings are saved",
  "boot.gateway-start": "Starting local runtime",
  "boot.gateway-health": "Checking gateway health",
  "boot.control": "Loading Control UI",
  "boot.ready": "Ready",
  "window.onboarding": "Set up Pellowmarsh",
  "update.errorTitle": "Update check failed",
  "update.manifestInvalid": "The update information is invalid. Please try again later.",
  "update.sourceUnavailable": "The update service is temporarily unavailable. Please try again later.",
  "update.checksumUnavailable":
    "The installer cannot be verified because the official checksum is unavailable. No installer was opened.",
  "update.integrityFailed": "The installer failed integrity verification. Download the update again.",
  "update.downloadFailed": "The update could not be downloaded. Please try again.",
  "update.installFailed": "The update installer could not be opened. Please try again.",
  "update.signatureInvalid":
    "The installer signature does not match Pellowmarsh. Download it again from the official release.",
  "update.signatureUnavailable":
    "Windows could not verify the installer signature. Try again; no installer was started.",
  "update.installationAmbiguous":
    "The current installation could not be identified uniquely. Use Show installer to select it in the installation wizard.",
  "update.writersBusy": "Pellowmarsh is still saving changes. Let it finish, then try installing again.",
  "update.moveToApplications":
    "Move Pellowmarsh to your Applications folder to enable automatic updates, then try again.",
  "update.gatewayShutdownTimeout":
    "Pellowmarsh could not stop the local runtime. Try relaunching to update again.",
  "update.accountSaveFailed":
    "Account data is still being saved. Wait a moment, then try installing the update again.",
  "update.mockInstallTitle": "Mock update restart",
  "update.mockInstallDetail":
    "Mock mode: Pellowmarsh would restart now to install {version}. No files were changed.",
  "cleanup.moreItems": "more locations",
  "cleanup.cancel": "Cancel",
  "cleanup.deleteProfileConfirm": "Delete profile",
  "cleanup.deleteProfileTitle": "Delete the current profile?",
  "cleanup.deleteProfileMessage":
    "This permanently deletes the listed primary profile data, credential, and logs. Backups are kept.",
  "cleanup.deleteAllConfirm": "Delete all data",
  "cleanup.deleteAllTitle": "Delete all Pellowmarsh user data?",
  "cleanup.deleteAllMessage":
    "Pellowmarsh will close first. The deletion starts only after the app and local runtime have fully exited.",
  "cleanup.unfinishedTitle": "Not everything was deleted",
  "cleanup.unfinishedMessage":
    "Pellowmarsh could not delete all of your data. What is left is still on this computer. To remove it, delete all data again.",
  "migration.overwriteTitle": "Replace conflicting desktop data?",
  "migration.overwriteMessage": "The selected installation will replace the current Desktop data.",
  "migration.overwriteDetail":
    "A complete timestamped backup will be retained. Confirm the source below before continuing.",
  "migration.overwriteNoMerge": "Profile files and chat databases are never merged.",
  "migration.overwriteSourceUntouched": "The selected source profile remains unchanged.",
  "migration.overwriteNoSync": "The Desktop profile and source will not sync after transfer.",
  "migration.overwriteCancel": "Cancel",
  "migration.overwriteConfirm": "Back up and replace",
  "onboarding.title": "Set up Pellowmarsh",
  "onboarding.language.label": "Language",
  "onboarding.aria.searchProvider": "Search provider",
  "onboarding.aria.language": "Onboarding language",
  "onboarding.nav.provider.title": "Provider",
  "onboarding.step2.heading": "Model service setup",
  "onboarding.step2.subtitle": "Connect a model service, or finish later in Settings.",
  "onboarding.account.login": "Sign in to Cindervault",
  "onboarding.account.continueAccount": "Continue with this account",
  "onboarding.account.recoveryLogin": "Reset sign-in and authorize again",
  "onboarding.account.signed_out": "Signed out",
  "onboarding.account.authorizing": "Waiting for browser authorization…",
  "onboarding.account.verifying": "Verifying account…",
  "onboarding.account.signed_in": "Signed in to Cindervault",
  "onboarding.account.unverified": "Unable to verify; new account calls are paused",
  "onboarding.account.reauth_required": "Session expired. Sign in again.",
  "onboarding.account.storage_unavailable":
    "Local account storage is unavailable. Check folder permissions and available disk space.",
  "onboarding.account.ACCOUNT_LOCAL_KEY_MISSING":
    "The local sign-in key is missing. Reset sign-in and authorize again.",
  "onboarding.account.ACCOUNT_LOCAL_KEY_INVALID":
    "The local sign-in key is damaged. Reset sign-in and authorize again.",
  "onboarding.account.ACCOUNT_LOCAL_DATA_INVALID":
    "Local sign-in information is damaged. Reset sign-in and authorize again.",
  "onboarding.account.ACCOUNT_RECOVERY_FAILED":
    "Could not back up or reset local sign-in. Check storage permissions and available disk space, then retry.",
  "onboarding.step2.cindervaultTitle": "Cindervault limited-time offer",
  "onboarding.step2.cindervaultCta": "Limited-time offer",
  "onboarding.step2.cindervaultCtaExternalLabel": "Limited-time offer (opens in external browser)",
  "onboarding.step2.apiKey": "API key",
  "onboarding.step2.directModel": "Model name",
  "onboarding.step5.badge": "Optional",
  "onboarding.step5.heading": "Choose web search",
  "onboarding.step5.searchKey": "Search API key",
  "onboarding.step5.finish": "Save and enter",
  "onboarding.telemetry.notice":
    "Operation results, errors, activation milestones, and actual feature usage help improve Pellowmarsh. Uploads follow the network reporting setting in Security & Privacy. Prompts, replies, files, task parameters, and raw account IDs are excluded.",
} as const;

/**
 * Derived from the table, so there is no second list of keys to keep in step. A key added above is
 * at once accepted by DesktopLocale.text, and the German and Spanish tables still compile without
 * it because they are partial. A key renamed or removed above makes its old entry in those tables
 * a compile error, as well as each call that passes the old key literally. The type is gone at run
 * time: a string that gets past the compiler, such as none in the locale test, finds no text in
 * either table and comes back unchanged.
 */
export type MessageKey = keyof typeof en;
