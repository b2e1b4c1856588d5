/**
 * Everything that this host does not do yet, or less well than the application is promised:
 * - `updater`: every command fails. It needs a library that reads the release feed.
 * - `page.reload` does nothing, and never settles, where a form was sent to get the page and nobody has attached to its
 *   DevTools channel.
 * - `storage.serve`: the request's signal stays silent. A page that gives up cancels the response's body instead.
 */
export function notSupportedYet(what: string): never {
  throw new Error(`Not supported yet: ${what}.`);
}
