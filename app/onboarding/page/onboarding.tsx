/** The set-up window's page. Everything that it needs stands in its own document. */
import { render } from "preact";
import "./onboarding.css";
import type { PageBridge } from "../../bridge/page/desktop-bridge.ts";
import { PAGE_DATA_ID } from "../page-data.ts";
import { type Place, Setup } from "./setup.ts";
import { SetupPage } from "./setup-page.tsx";

declare const pellowmarshDesktop: PageBridge;

/** The elements that can get the focus. Where several are named, it goes to the first that exists. */
const PLACES: Readonly<Record<Place, readonly string[]>> = {
  apiKey: ["#api-key"],
  model: ["#model"],
  searchApiKey: ["#search-key"],
  editModel: ["#edit-model"],
  provider: ["#provider"],
  providerOption: ["#provider-list [aria-selected=true]", "#provider-list [role=option]"],
  logIn: ["#log-in"],
  error: ["#error"],
};

const data = JSON.parse(document.getElementById(PAGE_DATA_ID)?.textContent ?? "");
const root = document.body.appendChild(document.createElement("div"));

function draw(): void {
  document.documentElement.lang = setup.texts.locale;
  document.title = setup.texts.desktopMessage("onboarding.title");
  render(<SetupPage setup={setup} />, root);
}

const setup = new Setup(data, pellowmarshDesktop, {
  draw,
  focus(place) {
    const elements = PLACES[place].map((selector) => document.querySelector<HTMLElement>(selector));
    elements.find((element) => element !== null)?.focus();
  },
});
draw();
void setup.followAccount();
addEventListener("pagehide", () => setup.leave());
