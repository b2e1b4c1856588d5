/** A web address without credentials, else null. */
export function httpUrl(address: string): URL | null {
  const url = URL.canParse(address) ? new URL(address) : null;
  const isWeb = url?.protocol === "http:" || url?.protocol === "https:";
  return isWeb && url.username === "" && url.password === "" ? url : null;
}
