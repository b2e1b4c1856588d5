import { Signal } from "../../app/core/signal.ts";
import type { Happening } from "../../app/platform/events.ts";
import type { Page } from "../../app/platform/pages.ts";
import { Rule } from "./asking.ts";

type Told<Name extends keyof Page> = Page[Name] extends Happening<infer Event> ? Event : never;
type RuleOf<Name extends "onWindowRequest" | "onUnloadRequest" | "onQuestion"> = Parameters<Page[Name]>[0];

/** Everything that a page can tell or ask, for every host's page to build on. */
export class PageSignals {
  readonly willNavigate = new Signal<Told<"willNavigate">>();
  readonly navigationStarted = new Signal<Told<"navigationStarted">>();
  readonly navigationCommitted = new Signal<Told<"navigationCommitted">>();
  readonly navigatedInPage = new Signal<Told<"navigatedInPage">>();
  readonly documentReady = new Signal<void>();
  readonly loadFinished = new Signal<void>();
  readonly loadFailed = new Signal<Told<"loadFailed">>();
  readonly loadingChanged = new Signal<void>();
  readonly titleChanged = new Signal<void>();
  readonly keyPressed = new Signal<Told<"keyPressed">>();
  readonly mousePressed = new Signal<void>();
  readonly mouseDragged = new Signal<void>();
  readonly mouseReleased = new Signal<void>();
  readonly pressed = new Signal<void>();
  readonly menuRequested = new Signal<Told<"menuRequested">>();
  readonly consoleMessage = new Signal<Told<"consoleMessage">>();
  readonly unresponsive = new Signal<void>();
  readonly responsive = new Signal<void>();
  readonly rendererGone = new Signal<Told<"rendererGone">>();
  readonly destroyed = new Signal<void>();
  readonly zoomChanged = new Signal<void>();
  readonly fullScreenChanged = new Signal<Told<"fullScreenChanged">>();
  readonly findResult = new Signal<Told<"findResult">>();

  readonly windowRule = new Rule<RuleOf<"onWindowRequest">>("onWindowRequest");
  readonly unloadRule = new Rule<RuleOf<"onUnloadRequest">>("onUnloadRequest");
  readonly questionRule = new Rule<RuleOf<"onQuestion">>("onQuestion");

  onWindowRequest(rule: RuleOf<"onWindowRequest">): void {
    this.windowRule.set(rule);
  }

  onUnloadRequest(rule: RuleOf<"onUnloadRequest">): void {
    this.unloadRule.set(rule);
  }

  onQuestion(rule: RuleOf<"onQuestion">): void {
    this.questionRule.set(rule);
  }
}
