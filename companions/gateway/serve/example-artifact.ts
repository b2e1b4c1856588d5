/** A small page that an agent might make: with a style, a second page, and a live connection that not every preview may have. */
const page = (title: string, content: string) => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${title}</title>
<link rel="stylesheet" href="style.css">
<h1>${title}</h1>
${content}
`;

/**
 * These files stand in when a request to make an artifact leaves out its own, and index.html is
 * the default entry page to match. The links between them are relative, so they work under
 * whatever path the artifact is served. In live.js, replacing "http" with "ws" also turns https
 * into wss. The page says "connecting" until a message or an error changes it.
 */
export const EXAMPLE: Readonly<Record<string, string>> = {
  "index.html": page(
    "Tide table",
    `<table>
  <tr><th>High water</th><td>04:12</td><td>16:38</td></tr>
  <tr><th>Low water</th><td>10:25</td><td>22:51</td></tr>
</table>
<p><a href="notes.html">Notes</a> · <a href="https://tides.example/">Source</a></p>
<p>Live: <b id="live">connecting</b></p>
<script src="live.js"></script>`,
  ),
  "notes.html": page(
    "Notes",
    `<p><label>Notes for the crew<br><textarea rows="6" cols="40"></textarea></label></p>
<p><a href="index.html">Tide table</a></p>`,
  ),
  "style.css": `body { font: 17px/1.5 system-ui, sans-serif; margin: 2rem; background: #eef4f6; color: #16323c; }
td, th { padding: 0.3rem 1rem 0.3rem 0; text-align: left; }
`,
  "live.js": `const live = document.querySelector("#live");
const socket = new WebSocket(location.origin.replace("http", "ws"));
socket.onopen = () => socket.send("connected");
socket.onmessage = ({ data }) => { live.textContent = data; };
socket.onerror = () => { live.textContent = "offline"; };
`,
};
