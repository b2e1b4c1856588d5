import type { FunctionComponent } from "preact";
import type { Attachments } from "./attachments.ts";
import type { Desktop } from "./desktop.ts";
import type { Gateway } from "./gateway.ts";
import type { Navigation } from "./navigation.ts";
import { AccountView } from "./views/account.tsx";
import { BridgeView } from "./views/bridge.tsx";
import { CleanUpView } from "./views/clean-up.tsx";
import { DesktopSettingsView } from "./views/desktop-settings.tsx";
import { FilesView } from "./views/files.tsx";
import { GatewayView } from "./views/gateway.tsx";
import { GuardsView } from "./views/guards.tsx";
import { HomeView } from "./views/home.tsx";
import { ImportView } from "./views/import.tsx";
import { SettingsView } from "./views/settings.tsx";
import { UpdatesView } from "./views/updates.tsx";
import { WorkbenchView } from "./views/workbench.tsx";
import type { Workbench } from "./workbench/workbench.ts";

/** What every view gets. A room whose state outlives a visit to its view adds it here, and `app.tsx` makes it. */
export interface ViewProps {
  readonly desktop: Desktop;
  readonly gateway: Gateway;
  readonly attachments: Attachments;
  readonly navigation: Navigation;
  readonly workbench: Workbench;
  /** All views, for those that link to them. */
  readonly views: readonly View[];
}

export interface View {
  /** One of the addresses that the desktop knows as documents: at any other, it refuses this page nearly everything. */
  readonly path: string;
  readonly name: string;
  /** The heading, where it is not the name. */
  readonly title?: (props: ViewProps) => string;
  /** What the view is for, in one sentence. Stands below its heading and on the home view. */
  readonly about: string;
  readonly group: (typeof GROUPS)[number];
  readonly Content: FunctionComponent<ViewProps>;
  /** Takes all the room beside the navigation, and has no heading. */
  readonly isWhole?: true;
}

export const GROUPS = ["", "Settings", "Behind the scenes"] as const;

/** A new view is a file in `views/` and an entry here. */
export const views: readonly View[] = [
  {
    path: "/chat/new",
    name: "Home",
    title: ({ navigation: { session } }) =>
      session === null ? "Welcome to Pellowmarsh" : `Session ${session}`,
    about: "Your agent works on this computer, through its own gateway.",
    group: "",
    Content: HomeView,
  },
  {
    path: "/sessions",
    name: "Workbench",
    about: "Web pages, and what your agent makes: in tabs, beside its work.",
    group: "",
    Content: WorkbenchView,
    isWhole: true,
  },
  {
    path: "/channels",
    name: "Files",
    about: "Give your agent files, and open what it has made.",
    group: "",
    Content: FilesView,
  },
  {
    path: "/settings",
    name: "Model service",
    about: "Which model answers, and with whose key. Keys are kept encrypted on this computer.",
    group: "Settings",
    Content: SettingsView,
  },
  {
    path: "/settings/account",
    name: "Account",
    about: "Sign in once, and your agent can use models that your balance pays for.",
    group: "Settings",
    Content: AccountView,
  },
  {
    path: "/settings/desktop",
    name: "Desktop",
    about: "How the application behaves on this computer.",
    group: "Settings",
    Content: DesktopSettingsView,
  },
  {
    path: "/settings/updates",
    name: "Updates",
    about: "Newer versions of the application. Your work is saved before one is installed.",
    group: "Settings",
    Content: UpdatesView,
  },
  {
    path: "/settings/import",
    name: "Import",
    title: () => "Import an older installation",
    about: "Go on with the conversations, files and settings that you had before.",
    group: "Settings",
    Content: ImportView,
  },
  {
    path: "/settings/data",
    name: "Your data",
    about: "Begin anew, or remove what Pellowmarsh keeps on this computer.",
    group: "Settings",
    Content: CleanUpView,
  },
  {
    path: "/logs",
    name: "Gateway",
    about: "The program that does the agent's work, and everything that this page has heard of it.",
    group: "Behind the scenes",
    Content: GatewayView,
  },
  {
    path: "/health",
    name: "Guards",
    about: "What a page may not do, and what the desktop must survive.",
    group: "Behind the scenes",
    Content: GuardsView,
  },
  {
    path: "/overview",
    name: "Bridge",
    about: "Every operation that the desktop offers to this page, and every event that it sends.",
    group: "Behind the scenes",
    Content: BridgeView,
  },
];

/** An address without a view of its own shows the first one. */
export const viewAt = (path: string) => views.find((view) => view.path === path) ?? (views[0] as View);
