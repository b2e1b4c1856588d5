/**
 * Builds the application and starts it; `npm start -- --help` tells the options. Ends with its exit status. Ctrl-C goes
 * to the application, which quits as if the user had asked.
 */
import { spawn } from "node:child_process";
import { mkdirSync, readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { delimiter, join, resolve } from "node:path";
import { readOptions, WrongOption } from "./options.mjs";
import { ensureBrowser, ensurePackages, root } from "./setup.mjs";

/** With this status the application asks to be started again. */
const START_AGAIN = 75;

const startedAt = Math.round(performance.timeOrigin);
const data = join(root, ".data");
const { electron: isElectron = false, links, ...options } = understand(process.argv.slice(2));
const companions = process.env.PELLOWMARSH_COMPANIONS || join(data, "companions");

function understand(words) {
  try {
    return readOptions(words) ?? process.exit();
  } catch (error) {
    if (!(error instanceof WrongOption)) throw error;
    console.error(`${error.message}\nAll options: npm start -- --help`);
    return process.exit(2);
  }
}

const hasDisplay =
  process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
if (isElectron && !hasDisplay) {
  console.error(
    "Electron always wants a display. Without one, start it inside a virtual one such as xvfb-run.",
  );
  process.exit(1);
}
await ensurePackages();
const { buildAll, buildCheckout, replaceFile } = await import("./build.mjs");
await buildAll({ electron: isElectron });
if (!isElectron) await ensureBrowser();
mkdirSync(companions, { recursive: true, mode: 0o700 });

/** The outside services start beside the application, which has to know only where they will be. */
async function startServices() {
  try {
    const { prepareServices } = await import("../build/tools/prepare-services.js");
    const { account, certificate, site } = await prepareServices(companions);
    const trusted = await trustAlso(certificate);
    const services = spawn(process.execPath, [join(root, "build", "companions", "services.js")], {
      stdio: ["pipe", "ignore", "inherit"],
      env: { ...process.env, PELLOWMARSH_COMPANIONS: companions },
    });
    services.on("error", (error) => console.error(error.message));
    console.log(`site to browse: ${site}`);
    return {
      end: () => services.stdin.end(),
      environment: { PELLOWMARSH_CINDERVAULT_ORIGIN: account },
      trust: { NODE_EXTRA_CA_CERTS: trusted },
    };
  } catch (error) {
    console.error(`The outside services are missing: ${error.message}`);
    return { end: () => {}, environment: {} };
  }
}

/**
 * The application trusts only one file beside the well-known authorities, and a company may have named its own. So both are
 * joined.
 */
async function trustAlso(certificate) {
  const named = process.env.NODE_EXTRA_CA_CERTS;
  // Node.js itself says so when it can't read the file, and goes on.
  const others = named && (await readFile(named).catch(() => null));
  if (!others) return certificate;
  const joined = join(companions, "services", "trusted.pem");
  await replaceFile(joined, Buffer.concat([await readFile(certificate), others]));
  return joined;
}

/**
 * A path is relative to the folder where it was typed, but npm runs this in the project's folder. And no shell expands a "~"
 * after "=".
 */
function typedPath(path) {
  return resolve(process.env.INIT_CWD ?? "", path.replace(/^~(?=[\\/]|$)/, homedir()));
}

const userData = options["user-data"] ? typedPath(options["user-data"]) : join(data, "user");
if ((options.headless || !hasDisplay) && !options["devtools-port"]) {
  const { setUpLater } = await import("../build/tools/set-up-later.js");
  try {
    if (setUpLater(join(root, "build", "companions", "gateway.cjs"), userData)) {
      console.log("Nobody can answer the set-up window, so the model service is left for Settings.");
    }
  } catch (error) {
    console.error(error.message);
    process.exit(1);
  }
}

/**
 * An application that runs from its sources finds the gateway in a checkout, and the program that runs it in the path. A user who
 * names a checkout has both already.
 */
async function checkoutEnvironment() {
  if (!options.unpackaged || process.env.PELLOWMARSH_DESKTOP_REPO_ROOT) return {};
  const { checkout, runnerDirectory } = await buildCheckout();
  return {
    PELLOWMARSH_DESKTOP_REPO_ROOT: checkout,
    PATH: [runnerDirectory, process.env.PATH].join(delimiter),
  };
}

const services = await startServices();
const own = Object.entries({
  resources: join(root, "build", "resources"),
  "app-version": JSON.parse(readFileSync(join(root, "app", "package.json"), "utf8")).version,
  ...options,
  "user-data": userData,
}).map(([name, value]) => (value === true ? `--${name}` : `--${name}=${value}`));

const needsNoSandbox = isElectron && process.getuid?.() === 0;
if (needsNoSandbox) {
  console.log(
    "Started as root, Electron runs without its sandbox. A popup then doesn't know who opened it, so many sign-ins fail.",
  );
}
const [program, ...first] = isElectron
  ? [
      // The package's name stands for its program, which is fetched now when it is missing.
      (await import("electron")).default,
      ...(needsNoSandbox ? ["--no-sandbox"] : []),
      join(root, "build", "application"),
    ]
  : [
      process.execPath,
      "--require",
      join(root, "tools", "source-stacks.cjs"),
      join(root, "build", "chromium", "main.js"),
    ];
const environment = {
  PELLOWMARSH_COMPANIONS: companions,
  ...services.environment,
  ...process.env,
  ...services.trust,
  ...(await checkoutEnvironment()),
  PELLOWMARSH_START_AGAIN_STATUS: String(START_AGAIN),
};
/**
 * A terminal sends Ctrl-C to every process that belongs to it. The gateway would end its tasks, and a save break off, while the
 * application still asks whether to quit: so the application stands apart, and gets the signal from here. On Windows, a signal
 * from here would kill it.
 */
const standsApart = process.platform !== "win32";
let child = launch(startedAt, links);
process.on("SIGINT", () => standsApart && child.kill("SIGINT"));
for (const signal of ["SIGTERM", "SIGHUP"]) process.on(signal, () => child.kill());

function launch(since, toOpen) {
  const launched = spawn(program, [...first, ...own, ...toOpen], {
    stdio: "inherit",
    detached: standsApart,
    env: { ...environment, PELLOWMARSH_START_TIME: String(since) },
  });
  launched.on("error", (error) => {
    services.end();
    console.error(error.message);
    process.exitCode = 1;
  });
  launched.on("exit", (code, signal) => {
    if (code === START_AGAIN) {
      child = launch(Date.now(), []);
      return;
    }
    services.end();
    process.exitCode = code ?? (signal ? 1 : 0);
  });
  return launched;
}
