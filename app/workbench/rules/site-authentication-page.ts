import { singleDocumentPolicy } from "../../core/document-policy.ts";
import { QUESTION_STYLE } from "../../core/question-style.ts";

const STYLE = `${QUESTION_STYLE}
section {
  flex: 1;
  display: grid;
  align-content: safe center;
  gap: 12px;
  min-height: 0;
  margin: 0 -28px;
  padding: 2px 28px;
  overflow: auto;
  scrollbar-width: thin;
}
h1 { display: flex; align-items: center; gap: 12px; margin: 0; font-size: 18px; line-height: 1.3; font-weight: 600; }
svg { flex: none; width: 34px; height: 34px; padding: 7px; border-radius: 9px; background: color-mix(in oklab, var(--accent) 16%, var(--surface)); color: var(--accent); }
#challenger {
  margin: 0;
  padding: 8px 12px;
  border: 1px solid var(--border);
  border-radius: 8px;
  background: var(--well);
  overflow-wrap: anywhere;
}
#asker { font-weight: 600; }
#realm { color: var(--muted); }
#realm.long { display: -webkit-box; -webkit-line-clamp: 2; -webkit-box-orient: vertical; overflow: hidden; }
`;

/**
 * `answered` is for the code that shows the page. The name of the site that asks comes in the address, and is only shown as text.
 */
const SCRIPT = `
const form = document.querySelector("form");
const { asker, realm } = JSON.parse(decodeURIComponent(location.hash.slice(1)));
document.querySelector("#asker").textContent = asker;
const realmText = document.querySelector("#realm");
realmText.textContent = realm && " \\u2014 " + realm;
// However much the site says, its address stays in view, and so do the fields.
realmText.classList.toggle("long", realm.length > 100);
const answered = new Promise((resolve) => {
  const answer = (cancelled) => {
    const [user, password] = [form.elements.user.value, form.elements.password.value];
    resolve(cancelled ? { cancelled } : { cancelled, user, password });
    for (const control of form.elements) control.disabled = true;
  };
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    answer(false);
  });
  document.querySelector("#cancel").addEventListener("click", () => answer(true));
  addEventListener("keydown", ({ key, isComposing }) => {
    if (key === "Escape" && !isComposing) answer(true);
  });
});
form.elements.user.focus({ preventScroll: true });
`;

const KEY =
  '<svg viewBox="0 0 20 20" fill="none" stroke="currentColor" stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true"><circle cx="6.5" cy="13.5" r="4"/><path d="M9.4 10.6 17 3m-3 3 2.5 2.5M11.3 8.7l1.8 1.8"/></svg>';

const POLICY = singleDocumentPolicy(STYLE, SCRIPT);

const BASIC_AUTH_PROMPT_HTML = `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<title>Sign in to preview</title>
<style>${STYLE}</style>
</head>
<body>
<form autocomplete="off" aria-labelledby="title" aria-describedby="challenger">
<section>
<h1 id="title">${KEY}Sign in to this preview</h1>
<p id="challenger"><bdi id="asker"></bdi><bdi id="realm"></bdi></p>
<label>Username<input name="user" maxlength="1024" autocomplete="off" autocapitalize="none" spellcheck="false"></label>
<label>Password<input name="password" type="password" maxlength="4096" autocomplete="new-password" data-1p-ignore data-lpignore="true"></label>
</section>
<footer><button type="button" id="cancel">Cancel</button><button type="submit">Sign in</button></footer>
</form>
<script>${SCRIPT}</script>
</body>
</html>`;

/** The page that asks for a name and a password, and says for whom: an origin, or the proxy when there is none. */
export function basicAuthPromptUrl({
  origin,
  realm,
}: {
  readonly origin: string | null;
  readonly realm: string;
}): string {
  const challenger = encodeURIComponent(JSON.stringify({ asker: origin ?? "Proxy", realm }));
  return `data:text/html;charset=utf-8,${encodeURIComponent(BASIC_AUTH_PROMPT_HTML)}#${challenger}`;
}
