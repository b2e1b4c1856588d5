/**
 * Everything that the bridge offers to pages, by the room that answers: what each operation does and gives back, and
 * example arguments. Written by hand and not derived from the desktop's own table, so that a renamed operation shows.
 */

type Operation = readonly [does: string, ...example: readonly unknown[]];

/**
 * One group of the table: two texts for people, and the names that the bridge must have. The names
 * are plain string keys, so the compiler accepts a misspelt one; it comes to light when
 * differences() compares the table with a real bridge. A room without events leaves that field
 * out, and namesOf() allows for it.
 */
export interface Room {
  /**
   * A label for people. Nothing in this module looks a room up by it, so it can be reworded
   * without any effect on differences(), which reads the keys of operations and events.
   */
  readonly name: string;
  /**
   * Prose as well, and outside every comparison made here. A change in what a room does has to be
   * carried over to this text by hand, since no type or check ties the two together.
   */
  readonly about: string;
  /**
   * Each key must be spelt exactly like the member of the bridge, because it is matched as a
   * string. The value is a tuple: the description first, then one element for each argument in the
   * order of the call. So getBootState has a description alone, while selectAccountMediaSource
   * adds "image" and "inherit" as two arguments. The examples are typed unknown, so a wrong shape
   * in one of them passes the compiler.
   */
  readonly operations: Readonly<Record<string, Operation>>;
  /** When each event comes, and what it brings. */
  readonly events?: Readonly<Record<string, string>>;
}

/**
 * Stands whole as the single argument of both the renewal and the return of a lease, so the two
 * examples name the same lease. Creating a lease has an example of its own, because no leaseId
 * exists before that call and it names an artifact and a mode instead.
 */
const lease = { version: 1, leaseId: "apl-example", scopeId: "main", authToken: "" };
/**
 * The common part of the calls that carry a version and a surface. Most entries spread it and add
 * their own fields, and closing the annotation editor passes it as it is. It doesn't fit
 * everywhere: activating and destroying take the bare string "example", and placing takes a
 * surfaceId without a version. The id is the same in all of them, so that the examples speak of
 * one surface from opening to closing.
 */
const surface = { version: 4, surfaceId: "example" };
/**
 * Says which gateway and which conversation a file belongs to. It is spread into the examples for
 * saving an attachment and for acting on source and workspace files, and into the attachments
 * example below, so a field added here turns up in all of those.
 */
const session = { gatewayInstanceId: "", sessionKey: "main" };
/**
 * The session example with two more fields, which makes four in all. It is the first argument
 * wherever files are chosen or handed over for attaching; dropping a file and importing a
 * selection put a second argument after it. It has to stand below session, whose fields are copied
 * at this point.
 */
const attachments = { ...session, sessionId: "", sessionEpoch: 0 };

/**
 * The order here is the order in which names come out of namesOf(), and so the order of the
 * missing ones in differences(). A name belongs in one room: put in two, it would be reported
 * twice when the bridge lacks it. A new member of the bridge needs an entry here, or one in
 * OTHER_MEMBERS, or else it counts as unknown. An entry whose member is gone counts as missing.
 */
export const rooms: readonly Room[] = [
  {
    name: "Start and gateway",
    about: "Brings the gateway up, tells this page where it is, and offers what helps when it fails.",
    operations: {
      getBootState: ["How far the start has come, what failed, and what the profile needs."],
      getGatewayConnection: ["Address and token of the gateway, with a number that grows with each change."],
      getGatewayStatus: ["The gateway as the desktop sees it: status, port, log file."],
      getCliInvocation: ["The words that begin a command for the gateway in a terminal."],
      revealGatewayLog: ["Shows the gateway's log in the file manager."],
      resumeStartup: ["Waits on for a gateway that is starting or alive. Ends nothing."],
      retryStartup: ["Ends the gateway and starts a new one."],
      restartApp: ["Leaves the application like the one below, and starts it again."],
      quitApp: ["Leaves the application, and asks first when work would be lost."],
    },
    events: {
      onBootStatus: "Each step of the start.",
      onBootError: "The start has failed, and why.",
      onGatewayConnectionChanged: "Another address, token or status.",
    },
  },
  {
    name: "Window and system",
    about: "What belongs to the window, and what comes from the system around it.",
    operations: {
      getOsLocale: ["The language that the desktop speaks."],
      setNativeTheme: [
        "Makes windows and dialogs light or dark. Answers what holds now.",
        { source: "system" },
      ],
      getPendingSessionDeepLink: ["Takes the session that a link wanted to open, once."],
      openKeychainAccess: ["On macOS, opens the program that unlocks the keychain."],
    },
    events: {
      onSessionDeepLink: "A link wants to open a session.",
      onSystemResume: "The computer is awake again.",
      onWindowHidden: "The window went into the background.",
    },
  },
  {
    name: "Settings",
    about: "The model service, web search and privacy. A save stops the gateway and brings it back.",
    operations: {
      getDesktopSettings: ["The settings, of keys only whether there is one."],
      saveDesktopSettings: ["Saves what is named and keeps the rest.", { disableNetworkObservability: true }],
      getDesktopPreferences: ["How the window closes and how previews open."],
      saveDesktopPreferences: ["Saves one or more of them.", { workbenchPreviewNoticeShown: true }],
    },
  },
  {
    name: "Recovery",
    about: "Looks after a profile that an interrupted change or another version has left in disorder.",
    operations: {
      getRecoveryState: ["What the last look at the profile has found, and what may be done."],
      recoverProfileTransaction: ["Finishes or undoes an interrupted change."],
      retryProfileConsolidation: ["Merges older profiles, when that was put off."],
      chooseRecoveryWorkspace: ["Goes on with this folder; without one, a dialog asks.", {}],
      chooseLegacyAgentDataLocation: ["The same for the data of an older agent.", {}],
      revealRecoveryPath: ["Shows the profile or its backups in the file manager.", { target: "backups" }],
      revealDesktopUserData: ["Shows the folder with everything that the desktop keeps."],
      copyRecoveryDiagnostics: ["Copies a report without private details."],
      openLatestDownloadPage: ["Opens the page with the newest version."],
    },
    events: { onRecoveryState: "Another finding, or an action that began or ended." },
  },
  {
    name: "Workbench",
    about: "Web pages, previews and artifacts inside the main window, each in a surface of its own.",
    operations: {
      getWorkbenchCapabilities: ["Which surfaces this desktop can open."],
      createArtifactPreviewLease: [
        "Gets an address under which an artifact can be looked at for a while.",
        { version: 1, artifactId: "art-example", scopeId: "main", mode: "full", authToken: "" },
      ],
      renewArtifactPreviewLease: ["Keeps that address alive.", lease],
      revokeArtifactPreviewLease: ["Gives it back.", lease],
      createWorkbenchSurface: [
        "Opens a page.",
        { ...surface, kind: "url-preview", payload: { url: "https://example.com/", scopeId: "main" } },
      ],
      navigateWorkbenchSurface: ["Goes back, reloads, searches, zooms.", { ...surface, action: "reload" }],
      respondToWorkbenchPermission: [
        "Answers what a page has asked for.",
        { ...surface, requestId: "1", allow: false },
      ],
      setWorkbenchSurfaceRect: [
        "Places the surface over this page, in its pixels.",
        { surfaceId: "example", x: 0, y: 0, width: 400, height: 300, visible: true },
      ],
      activateWorkbenchSurface: ["Shows it again where it was.", "example"],
      destroyWorkbenchSurface: ["Closes it.", "example"],
    },
    events: {
      onWorkbenchSurfaceEvent: "Whatever happens in a surface: titles, questions, downloads, crashes.",
    },
  },
  {
    name: "Annotations",
    about: "Notes on places in a page, written over the page itself.",
    operations: {
      getArtifactAnnotationCapabilities: ["Which notes this desktop can take."],
      setArtifactAnnotationMode: ["Lets the user pick a place.", { ...surface, enabled: true }],
      showArtifactAnnotationOverlay: [
        "Opens the editor at the place that was picked.",
        {
          ...surface,
          selectionId: "1",
          annotationId: "1",
          overlayEditorVersion: 2,
          editorState: { batchCount: 0, busy: false },
        },
      ],
      updateArtifactAnnotationOverlay: [
        "Tells the editor how saving went.",
        { ...surface, annotationId: "1", editorState: { batchCount: 0, busy: false } },
      ],
      closeArtifactAnnotationOverlay: ["Closes the editor.", surface],
      focusWorkbenchAnnotation: [
        "Scrolls to an older note.",
        { surfaceId: "example", targetRef: "", locatorHint: "" },
      ],
    },
  },
  {
    name: "Browser control",
    about: "Lets the agent work in the pages that are open in the workbench.",
    operations: {
      getWorkbenchBrowserTarget: ["The name under which the agent finds a page.", { surfaceId: "example" }],
      captureWorkbenchScreenshot: ["A picture of the page.", { surfaceId: "example", targetRef: "" }],
      setBrowserAutomationState: [
        "Says when a task of the agent begins and ends.",
        { sessionKey: "main", taskId: "task", active: false },
      ],
    },
  },
  {
    name: "Files",
    about: "Opens, saves and attaches files with the system's own dialogs.",
    operations: {
      openArtifact: ["Opens a file in its program.", { data: "", name: "note.txt", mime: "text/plain" }],
      saveArtifact: ["Asks where to, and saves it.", { data: "", name: "note.txt" }],
      saveAttachment: ["The same for an attachment.", { ...session, sha256: "", name: "note.txt" }],
      sourceFileAction: [
        "Opens or shows the source of an artifact.",
        { ...session, documentId: "doc_example", action: "reveal" },
      ],
      workspaceFileAction: [
        "Opens or shows a file of the workspace.",
        { ...session, path: "note.txt", workspaceBinding: "", action: "reveal" },
      ],
      chooseLocalFilePaths: [
        "Lets the user choose files, and answers their paths.",
        { gatewayInstanceId: "" },
      ],
      chooseAttachments: ["Lets the user choose files to attach.", attachments],
      selectAttachmentFile: ["Takes a file that was dropped here.", attachments, {}],
      importAttachmentSelection: ["Hands a chosen file to the gateway.", attachments, ""],
      cancelAttachmentSelections: ["Forgets what was chosen."],
      chooseProjectDirectory: ["Lets the user choose a folder to work in.", {}],
    },
  },
  {
    name: "Account",
    about: "Signs in, and lets an account's balance pay for models.",
    operations: {
      getAccountState: ["Who is signed in, the balance, and what pays."],
      accountAction: ["Signs in or out, and refreshes.", "refresh"],
      selectAccountSource: ["Chooses between a key of one's own and the account.", "manual"],
      selectAccountMediaSource: ["The same for images and videos.", "image", "inherit"],
      cancelAccountPrimaryActivation: ["Turns down the offer to let the account pay."],
      openAccountLink: ["Opens a page of the account in the user's browser.", "account"],
    },
    events: { onAccountState: "Another sign-in, balance or choice." },
  },
  {
    name: "Updates",
    about: "Finds, fetches and installs newer versions of the application.",
    operations: {
      isDesktopUpdateManaged: ["Whether the desktop looks for newer versions itself."],
      isAutoUpdateEnabled: [
        "Whether a newer version replaces this one in place, without an installer of its own.",
      ],
      getUpdateState: ["The version, and how far an update has come."],
      checkForUpdates: ["Looks for a newer version."],
      downloadUpdate: ["Fetches it. Shows the installer that is there already."],
      dismissUpdate: ["Puts it off until tomorrow."],
      relaunchToUpdate: ["Installs it and starts again."],
    },
    events: { onUpdateState: "Another version, or how far its download has come." },
  },
  {
    name: "Set-up",
    about:
      "Belongs to the window that greets a new user. This page gets the defaults, and is refused the rest.",
    operations: {
      getOnboardingDefaults: ["What the form begins with."],
      probeOnboarding: ["Tries a key.", {}],
      saveOnboarding: ["Saves the first settings.", {}],
      completeAccountOnboarding: ["Goes on with the account."],
      skipOnboarding: ["Goes on without a model service."],
      cancelOnboarding: ["Leaves."],
    },
  },
  {
    name: "Clean-up",
    about: "Resets the settings, or deletes data after showing what would go.",
    operations: {
      resetDesktopSettings: ["Begins anew with the settings."],
      inspectDesktopCleanup: ["Lists what would go.", { mode: "reset-current-settings" }],
      discardDesktopCleanup: ["Forgets that list.", { previewId: "" }],
      applyDesktopCleanup: [
        "Deletes exactly what was listed.",
        { previewId: "", acknowledged: true, confirmation: "" },
      ],
    },
  },
  {
    name: "Import",
    about: "Takes over an older installation.",
    operations: {
      migrationBrowseSource: ["Lets the user choose an older installation.", { kind: "cli-home" }],
      migrationSummary: ["What it holds, and what an import would do.", {}],
      migrationRun: ["Imports it.", { previewId: "", overwrite: false }],
      migrationTakeLastResult: ["How the last import went, once."],
      migrationPeekLastResult: ["The same, and keeps it."],
      migrationDismissLastResult: ["Forgets it."],
    },
    events: { onMigrationProgress: "How far an import has come." },
  },
];

/**
 * Gathers the keys of one part across all rooms into a single flat list, in table order and with
 * repetitions kept. The empty object stands in for a part that a room leaves out, since
 * Object.keys throws on undefined. For "events", the first two rooms give three names each and
 * "Settings" gives none, so six names have been gathered after three rooms.
 */
const namesOf = (part: "operations" | "events") => rooms.flatMap((room) => Object.keys(room[part] ?? {}));

/**
 * Worked out once, when the module loads, so rooms and namesOf must both be initialised above it.
 * An event added to a room joins this list without further work. The names of operations are
 * gathered afresh in each call of differences() instead.
 */
export const eventNames = namesOf("events");

/** Members of the bridge that are answered inside the page, or get no answer. */
const OTHER_MEMBERS = ["resolveNativeFilePath", "quitDialogRespond"];

/** What only one side has: names that the bridge lacks, and names that this page does not know. */
export function differences(offered: readonly string[]) {
  // Operations, events and the two other members go into one list, because the offered names come
  // as one list too and don't say which kind they are. Without the last part, those two members
  // would be reported as unknown whenever the bridge offers them.
  const known = [...namesOf("operations"), ...eventNames, ...OTHER_MEMBERS];
  // The same comparison in both directions, by exact spelling. If the bridge offered
  // readUpdateState in place of getUpdateState, the old name would be missing and the new one
  // unknown, so a renaming shows on both sides. Two empty lists mean that the names agree, and say
  // nothing of arguments or results. For an empty offer, everything in the table is missing and
  // nothing is unknown.
  return {
    missing: known.filter((name) => !offered.includes(name)),
    unknown: offered.filter((name) => !known.includes(name)),
  };
}
