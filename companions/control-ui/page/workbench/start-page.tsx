/*
 * Fills an empty tab with cards, each of which opens something in that same tab. The artifact card
 * needs only the built-in example, while the live preview first asks the gateway for an artifact
 * to show. The drill and the site's places depend on an address from the gateway, and stay away
 * until there is one.
 */
import { Button, useAnswer } from "../controls.tsx";
import type { Gateway } from "../gateway.ts";
import { EXAMPLE_ARTIFACT } from "./example-artifact.ts";
import type { Artifact } from "./preview.ts";
import type { Tab } from "./tab.ts";
import type { Workbench } from "./workbench.ts";

/** What can be tried out on the site to browse. */
const PLACES = {
  "/": ["Saltmeadow", "A small site with everything that browsers must cope with."],
  "/popups": ["New windows", "They become tabs."],
  "/permissions": ["Permissions", "A page asks for camera, place and clipboard."],
  "/files": ["Files", "Save some, and see how far they are."],
  "/private": ["Members only", "Any name, and the same word as password."],
  "/leaving": ["A letter", "Asks before it is left unfinished."],
  "/frames": ["Frames", "With a stranger's page, and an advert."],
  "/video": ["A video", "Falls silent when you look elsewhere."],
} as const;

interface Props {
  readonly workbench: Workbench;
  readonly tab: Tab;
  readonly gateway: Gateway;
}

/** Stands in an empty tab, so that there is something to try from the first minute. */
export function StartPage({ workbench, tab, gateway }: Props) {
  const isReady = gateway.connection?.status === "ready";
  // Until the gateway is ready this answers null without asking it. Without an address, both the
  // drill card and the whole list of places are left out. The paths in `PLACES` begin with a slash
  // and are put right behind the address.
  const { value: site } = useAnswer(
    async () =>
      isReady ? (await gateway.ask<{ address: string | null }>("GET", "/api/companion/site")).address : null,
    isReady,
  );
  return (
    <div class="start-page">
      <h1>Where to?</h1>
      <p class="muted">Type an address above, or try what is here.</p>
      <h2>From your agent</h2>
      <ul class="cards">
        <Card
          name="A live preview"
          about="Follows every change of the files that your agent works on."
          open={async () => workbench.openPreview(tab, await exampleOf(gateway))}
        />
        <Card
          name="An artifact"
          about="A page that your agent has made, kept in memory and away from the network."
          open={() => workbench.openArtifact(tab, EXAMPLE_ARTIFACT.name, EXAMPLE_ARTIFACT.html)}
        />
        {site && (
          <Card
            name="Borrow a drill"
            about="Watch your agent search, fill in two pages, answer a question and fetch the receipt."
            open={() => workbench.sendAgent(tab, "borrow a drill", site)}
          />
        )}
      </ul>
      {site && (
        <>
          <h2>A site to browse</h2>
          <ul class="cards">
            {Object.entries(PLACES).map(([path, [name, about]]) => (
              <Card key={path} name={name} about={about} open={() => workbench.go(tab, site + path)} />
            ))}
          </ul>
        </>
      )}
    </div>
  );
}

interface CardProps {
  readonly name: string;
  readonly about: string;
  /**
   * Handed to the button as its `run`. It may return a promise, as the live preview's does.
   */
  readonly open: () => unknown;
}

function Card({ name, about, open }: CardProps) {
  return (
    <li>
      <Button run={open}>{name}</Button>
      <p>{about}</p>
    </li>
  );
}

/** An artifact with a working copy, made when there is none. */
async function exampleOf(gateway: Gateway): Promise<Artifact> {
  // One path serves both requests: GET lists the artifacts, POST makes one. The preview opens only
  // after this has answered, so when a request fails, `openPreview` is not called and the tab
  // stays as it was.
  const path = "/api/companion/artifacts";
  const known = await gateway.ask<readonly (Artifact & { readonly document: unknown })[]>("GET", path);
  // The first artifact whose `document` is not null is taken: of two, where only the second has
  // one, the second. An empty list, or one with nothing but nulls, leads to the POST. Looking
  // first keeps repeated presses from making a new artifact each time once a usable one is listed.
  return known.find(({ document }) => document !== null) ?? gateway.ask<Artifact>("POST", path, {});
}
