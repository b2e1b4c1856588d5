/**
 * Builds the page a browser shows while a sign-in ends, as one string with style and script
 * inlined. The outcome isn't rendered into it: the text starts as waiting, and the script asks the
 * page's own address plus /status, again 350 ms after an answer of "pending". Another known status
 * shows its text, while a failed request or an unknown status shows the lost connection, and both
 * end the asking. Success also reveals the link and tries at once to open the application, by its
 * scheme or by a POST to /open. The script finds elements by h1, a, #description and #hint, so
 * markup and selectors must change together.
 */
const STYLE = `
:root { color-scheme: light; }
* { box-sizing: border-box; }
[hidden] { display: none !important; }
body {
  display: grid;
  place-content: center;
  justify-items: center;
  min-height: 100vh;
  margin: 0;
  padding: 48px 24px;
  font: 16px/1.6 system-ui, "PingFang SC", "Hiragino Sans GB", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif;
  color: #1f2624;
  background: #ffffff;
}
main {
  display: flex;
  flex-direction: column;
  align-items: center;
  gap: 56px;
  width: min(400px, 100vw - 48px);
  text-align: center;
}
.brand { display: flex; align-items: center; gap: 12px; font-size: 18px; font-weight: 600; }
.maker { display: flex; align-items: center; gap: 8px; }
.maker svg { width: 26px; height: 26px; color: #19695a; }
.product { padding: 3px 10px; border-radius: 6px; background: #1f2624; color: #ffffff; font-size: 14px; }
h1 { margin: 0 0 12px; font-size: 28px; line-height: 1.3; font-weight: 600; }
p { margin: 0; color: #5d6864; text-wrap: balance; }
.actions { display: flex; flex-direction: column; align-items: center; gap: 14px; width: 100%; min-height: 82px; }
a {
  width: 100%;
  max-width: 280px;
  padding: 10px 24px;
  border-radius: 8px;
  background: #19695a;
  color: #ffffff;
  font-weight: 500;
  text-decoration: none;
  cursor: pointer;
}
a:hover { background: #145648; }
a:focus-visible { outline: 2px solid #1f2624; outline-offset: 2px; }
#hint { font-size: 14px; }
@media (max-width: 600px), (max-height: 600px) {
  body { padding-block: 24px; }
  main { gap: 32px; }
}
`;

/** Asks for the outcome until there is one, and then brings the application to the front. */
const SCRIPT = `
const useProtocol = document.currentScript.dataset.protocol === "true";
const [heading, description, action, hint] = ["h1", "#description", "a", "#hint"].map((one) => document.querySelector(one));
const path = location.pathname;
const requested = { credentials: "omit", cache: "no-store" };
let isOpening = false;

async function openApplication() {
  if (useProtocol) {
    try {
      location.href = "pellowmarsh://open";
    } catch {}
    return;
  }
  if (isOpening) return;
  isOpening = true;
  try {
    const headers = { "x-pellowmarsh-login-result": "1" };
    const { ok } = await fetch(path + "/open", { ...requested, method: "POST", headers });
    if (!ok) throw new Error();
    hint.textContent = "已打开 Pellowmarsh，你可以关闭此页面。";
  } catch {
    hint.textContent = "请从程序坞或任务栏返回 Pellowmarsh。";
  }
  isOpening = false;
}

function say(title, text) {
  document.title = title + " · Pellowmarsh";
  heading.textContent = title;
  description.textContent = text;
}

const outcomes = {
  pending: () => setTimeout(ask, 350),
  success() {
    say("登录成功", "你可以关闭此页面，返回桌面端继续工作。");
    action.hidden = false;
    hint.textContent = "如未自动打开，请点击上方按钮。";
    openApplication();
  },
  cancelled: () => say("已取消登录", "你可以关闭此页面，返回 Pellowmarsh 重新登录。"),
  error: () => say("登录未完成", "请返回 Pellowmarsh 查看账号状态并重试。"),
};

async function ask() {
  let status;
  try {
    const answer = await fetch(path + "/status", requested);
    if (answer.ok) ({ status } = await answer.json());
  } catch {}
  if (Object.hasOwn(outcomes, status)) outcomes[status]();
  else say("请返回 Pellowmarsh", "此页面已失去连接，请在桌面端查看登录结果。");
}

function open(event) {
  event.preventDefault();
  openApplication();
}
action.addEventListener("click", open);
// Without a target of its own, a link hears no key.
action.addEventListener("keydown", (event) => {
  if (event.key === "Enter" || event.key === " ") open(event);
});
ask();
`;

/**
 * The strokes use currentColor, so the .maker svg rule sets the colour. The mark is hidden from
 * screen readers because the brand element around it already has a label. It has to stay inline:
 * the policy sent with the page starts from default-src 'none' and names no image source, so an
 * image file would be blocked. A style attribute here would be blocked too, as it can't carry the
 * nonce.
 */
const MARK =
  '<svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linejoin="round" aria-hidden="true"><path d="M12 2.5 20.5 7v10L12 21.5 3.5 17V7z"/><path d="M12 16.5c-2 0-3.2-1.3-3.2-3 0-2.200 2.400-2.900 2.700-5.500 2.200 1.100 3.700 3.200 3.700 5.400 0 1.800-1.200 3.100-3.200 3.100z"/></svg>';

/** The whole page: it loads nothing, and only what carries the nonce may style it or run. */
export function loginResultPage(nonce: string, useProtocol: boolean): string {
  // The nonce must equal the one in the response's Content-Security-Policy, or the browser ignores
  // both blocks. Values go in unescaped, which holds for a base64url nonce and a boolean. For
  // ("abc", false) the page carries nonce="abc" twice, data-protocol="false" and a link without
  // href, which is why that link needs its tabindex and key handler. The script stands after the
  // markup because it looks up its elements as soon as it runs.
  return `<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="referrer" content="no-referrer">
<title>正在完成登录 · Pellowmarsh</title>
<style nonce="${nonce}">${STYLE}</style>
</head>
<body>
<main>
<div class="brand" role="img" aria-label="Cindervault Pellowmarsh"><span class="maker">${MARK}Cindervault</span><span class="product">Pellowmarsh</span></div>
<section role="status" aria-live="polite" aria-atomic="true">
<h1>正在完成登录</h1>
<p id="description">正在确认账号连接，请稍候。</p>
</section>
<div class="actions">
<a role="button" tabindex="0"${useProtocol ? ' href="pellowmarsh://open"' : ""} hidden>打开 Pellowmarsh</a>
<p id="hint" role="status"></p>
<noscript><p>请返回 Pellowmarsh 查看登录结果。</p></noscript>
</div>
</main>
<script nonce="${nonce}" data-protocol="${useProtocol}">${SCRIPT}</script>
</body>
</html>`;
}
