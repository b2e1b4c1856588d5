/**
 * Reloading the main window ends every browser tab in it. The guard asks about them once and acts only when none
 * remains. Requests that come while the question is open share its answer, and only the last one's action runs.
 */
export function createBrowserReloadGuard(
  closeBrowserTabs: () => Promise<boolean>,
): (action: () => void) => void {
  let pending: (() => void) | null = null;
  return (action) => {
    const isAsking = pending !== null;
    pending = action;
    if (isAsking) return;
    closeBrowserTabs()
      .catch(() => false)
      .then((areClosed) => {
        const last = pending;
        pending = null;
        if (areClosed) last?.();
      });
  };
}
