/** A page as the agent sends one: everything that it needs is in it. */
export const EXAMPLE_ARTIFACT = {
  name: "Tide clock.html",
  html: `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Tide clock</title>
<style>
  :root { color-scheme: light dark; --ink: light-dark(#16323c, #d8e9ee); --sea: light-dark(#3f8fa6, #2f7388); }
  body { display: grid; place-items: center; min-height: 100vh; margin: 0; font: 17px/1.5 system-ui, sans-serif;
    color: var(--ink); background: light-dark(#eef4f6, #101a1e); }
  main { width: min(440px, 88vw); text-align: center; }
  svg { width: 100%; border-radius: 20px; background: light-dark(#dbe9ee, #18272d); }
  path { fill: var(--sea); }
  h1 { margin: 18px 0 0; font-size: 24px; }
  input { width: 100%; accent-color: var(--sea); }
</style>
<main>
  <svg viewBox="0 0 400 220" role="img" aria-label="The height of the water"><path /></svg>
  <h1></h1>
  <p><label>Time of day <input type="range" min="0" max="24" step="0.1"></label></p>
</main>
<script>
  const [water, title, time] = ["path", "h1", "input"].map((name) => document.querySelector(name));
  const now = new Date();
  time.value = now.getHours() + now.getMinutes() / 60;
  // High water comes about every twelve and a half hours.
  const height = () => (1 + Math.cos(((time.value - 4.2) / 12.4) * 2 * Math.PI)) / 2;
  const draw = (ms) => {
    const top = 190 - 140 * height();
    const wave = (x) => top + 5 * Math.sin(x / 28 + ms / 700) + 3 * Math.sin(x / 17 - ms / 900);
    const points = Array.from({ length: 41 }, (_, index) => index * 10 + " " + wave(index * 10));
    water.setAttribute("d", "M" + points.join("L") + "L400 220L0 220Z");
    const hour = Math.floor(time.value) % 24;
    const minute = Math.floor((time.value % 1) * 60);
    title.textContent = [hour, minute].map((part) => String(part).padStart(2, "0")).join(":") +
      (height() > 0.8 ? ", high water" : height() < 0.2 ? ", low water" : "");
    requestAnimationFrame(draw);
  };
  requestAnimationFrame(draw);
</script>
`,
};
