/** Where the page is: the view by its path, and the open session, which stays in the query from view to view. */
export class Navigation {
  readonly #draw: () => void;

  constructor(draw: () => void) {
    this.#draw = draw;
    window.addEventListener("popstate", draw);
    // Links are plain links. Here, a click on one shows the other view without loading the page again.
    document.addEventListener("click", (event) => {
      const link = event.target instanceof Element ? event.target.closest("a") : null;
      const isOurs = link && link.origin === location.origin && !link.target;
      if (!isOurs || event.ctrlKey || event.metaKey || event.shiftKey) return;
      event.preventDefault();
      this.go(link.pathname);
    });
  }

  get path(): string {
    return location.pathname;
  }

  get session(): string | null {
    return new URLSearchParams(location.search).get("session");
  }

  go(path: string, session: string | null = this.session): void {
    const query = session === null ? "" : `?${new URLSearchParams({ session })}`;
    history.pushState(null, "", path + query);
    this.#draw();
    // The keyboard and a screen reader go on from the beginning of the new view.
    document.querySelector("main")?.focus();
  }
}
