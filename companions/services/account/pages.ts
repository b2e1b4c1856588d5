/** The account service's own pages. */
import type { Answer } from "../../common/http.ts";

const STYLE = `:root { color-scheme: light dark; }
body { max-width: 26rem; margin: 12vh auto; padding: 0 1.5rem; font: 16px/1.5 system-ui, sans-serif; background: light-dark(#f4f3f8, #17161d); color: light-dark(#24213a, #e8e6f2); }
h1 { font-size: 1.5rem; }
label { display: block; margin: 1rem 0; }
select, button { font: inherit; padding: 0.5rem 0.8rem; border-radius: 8px; border: 1px solid light-dark(#8a83b5, #77709f); background: light-dark(#fff, #24222f); color: inherit; }
select { display: block; width: 100%; }
button { margin-right: 0.5rem; cursor: pointer; }
button[value="allow"] { background: #4b3fa7; border-color: #4b3fa7; color: #fff; }`;

/**
 * Title and content go into the markup as they are, so a caller must pass text that is already fit
 * for HTML.
 */
export function accountPage(title: string, content: string, status = 200): Answer {
  // The policy lets nothing load or run except inline styles, which is why STYLE stands in the
  // page itself. Forms still work, as `default-src` doesn't govern them. No other page can frame
  // this one, and `no-store` keeps it out of caches.
  return {
    status,
    headers: {
      "content-type": "text/html; charset=utf-8",
      "content-security-policy": "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'",
      "cache-control": "no-store",
    },
    body: `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>${STYLE}</style>
<h1>${title}</h1>
${content}
`,
  };
}
