import type { ScriptDialog } from '#shared/desktop/embedded';
import type { DevToolsSession } from '../browser/devtools-session.ts';

/** An embedded page as the core's services see it. Calls to a hung page never settle. */
export interface GuestPage {
  readonly partition: string;
  readonly closed: Promise<void>;
  /** Resolves once the first document is parsed, or its load has ended. */
  readonly firstDocument: Promise<void>;
  /** The URL that the page was opened with, before any redirect. */
  firstUrl(): string;
  /** Empty until the first navigation. */
  url(): string;
  title(): string;
  /** The addresses of all local files that the document has loaded, itself and its frames included. */
  localFiles(): string[];
  /**
   * Resolves when the page has loaded completely. It takes a turn, and rejects if the page has something that the user has
   * entered.
   */
  load(url: string, signal?: AbortSignal): Promise<void>;
  /** Returns the script's value as JSON data, and throws what the script throws. */
  evaluate(script: string): Promise<unknown>;
  /** Sends input only within a turn. */
  send: DevToolsSession['send'];
  /**
   * Runs an action of the agent once the user rests, and holds their input back meanwhile. Rejects if they don't rest, or
   * if `signal` aborts before. If the action takes too long for them, its further input is refused.
   */
  takeTurn<T>(act: () => Promise<T>, signal?: AbortSignal): Promise<T>;
  /** Whether the user has clicked or typed since the agent's last click, so that its keys would go elsewhere. */
  hasUsersFocus(): boolean;
  /** The listener is called for every navigation of the main frame to another document. */
  onNavigated(listener: (url: string) => void): void;
  /** The dialog that waits for the user. While one is open, the browser drops input. */
  dialog(): ScriptDialog | undefined;
  /** Waits until an alert has closed that nobody sees or that the agent has caused. There is nothing to decide. */
  passAlert(): Promise<void>;
  /** Returns once what the latest of these alerts have said. */
  takePassedAlerts(): string[];
  /** Resolves when the page next opens a dialog. */
  nextDialog(): Promise<void>;
  onRefused(listener: (refused: PageRefusal) => void): void;
  /** The frames from other sites. `evaluate` and `send` of the page don't reach these. */
  foreignFrames(): ForeignFrame[];
}

/**
 * A download, which is always refused, the choice of a file while the user isn't operating the page, or an address beyond
 * the agent's limits.
 */
export type PageRefusal = 'download' | 'file' | 'limit';

export interface ForeignFrame {
  evaluate(script: string): Promise<unknown>;
  /** The place of the frame's view in the page. Input goes to the page, at the page's coordinates. */
  origin(): Promise<{ x: number; y: number }>;
}
