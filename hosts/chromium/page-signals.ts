/*
 * Gathers the signals through which a page reports its loading, input, state and end. There is no
 * logic here: other classes raise the signals and listen to them, and the type of each one fixes
 * what it carries. Those of type void carry nothing.
 */
import type {
  ConsoleMessage,
  Frame,
  KeyPress,
  MenuRequest,
  NavigationRequest,
} from "../../app/platform/pages.ts";
import { Signal } from "../common/signal.ts";

/** Everything that a page can tell. */
export class PageSignals {
  readonly willNavigate = new Signal<NavigationRequest>();
  readonly navigationStarted = new Signal<{ url: string; isTopFrame: boolean; sameDocument: boolean }>();
  /**
   * Comes for inner frames too. Listeners that drop what belongs to the whole page, such as
   * PagePorts, check isTopFrame first.
   */
  readonly navigationCommitted = new Signal<{ url: string; status: number; isTopFrame: boolean }>();
  readonly navigatedInPage = new Signal<{ url: string; isTopFrame: boolean }>();
  readonly documentReady = new Signal<void>();
  readonly loadFinished = new Signal<void>();
  readonly loadFailed = new Signal<{
    code: string;
    number: number;
    url: string;
    isTopFrame: boolean;
    frame: Frame | null;
  }>();
  readonly loadingChanged = new Signal<void>();
  readonly titleChanged = new Signal<void>();
  readonly keyPressed = new Signal<KeyPress>();
  readonly mousePressed = new Signal<void>();
  readonly menuRequested = new Signal<MenuRequest>();
  readonly consoleMessage = new Signal<ConsoleMessage>();
  readonly unresponsive = new Signal<void>();
  readonly responsive = new Signal<void>();
  readonly rendererGone = new Signal<{ reason: string; exitCode: number }>();
  /**
   * Listeners such as PagePermissions and PagePorts let go here of what they hold for the page.
   */
  readonly destroyed = new Signal<void>();
  readonly fullScreenChanged = new Signal<{ entered: boolean }>();
  /** Never comes: the host keeps the browser's own zoom keys from it. */
  readonly zoomChanged = new Signal<void>();
  /** Never comes: see `find`. */
  readonly findResult = new Signal<{
    requestId: number;
    matches: number;
    activeMatch: number;
    final: boolean;
  }>();
}
