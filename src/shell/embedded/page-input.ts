import type { Protocol } from 'devtools-protocol';
import type { ClipboardContent, EmbeddedCommand, KeyInput } from '#shared/desktop/embedded';
import { delay, withTimeout } from '#shared/lib/async';
import { ZarnError } from '#shared/lib/errors';
import type { DevToolsSession } from '../browser/devtools-session.ts';
import type { BrowserClipboard } from './clipboard.ts';
import { RETURN_FOCUS, keepFocusScript } from './focus.ts';
import { Occurrence } from './occurrence.ts';

export type InputCommand = EmbeddedCommand & { type: 'mouse' | 'key' | 'compose' | 'insert' | 'paste' | 'drop' };

const INPUTS = new Set<EmbeddedCommand['type']>(['mouse', 'key', 'compose', 'insert', 'paste', 'drop']);
const PASTE_KEY = { key: 'v', code: 'KeyV', windowsVirtualKeyCode: 86, modifiers: 2 };
/** A page that takes longer to copy or take something is stuck. */
export const STUCK_MS = 1000;
/** How long after their latest input the user counts as resting. */
const REST_MS = { mouse: 500, keyboard: 1500 };
/** With a mouse button down or a word half composed, they may pause for longer. */
const HELD_MS = 10_000;
/** How long the agent waits for a user who doesn't rest. */
const BUSY_MS = 8000;
const BUSY_POLL_MS = 50;
/** How long the user's input may wait for the agent. */
const PATIENCE_MS = 1000;

export const isInput = (command: EmbeddedCommand): command is InputCommand => INPUTS.has(command.type);

const SHIFT = 8;
/** The drag operation of files that stay where they are. */
const COPY = 1;

/** Also matches some keys that copy nothing. */
const isCopy = (command: InputCommand) =>
  command.type === 'key' &&
  command.action === 'keyDown' &&
  command.modifiers !== 0 &&
  (command.modifiers === SHIFT ? /^delete$/i : /^(?:c|x|insert)$/i).test(command.key);

const isByMouse = ({ type }: InputCommand) => type === 'mouse' || type === 'drop';
/** The pointer also crosses pages that only the agent works in. */
const isAction = (command: InputCommand) => command.type !== 'mouse' || command.action === 'mousePressed';

function restAfter(command: InputCommand): number {
  const isHolding =
    command.type === 'mouse'
      ? command.buttons !== 0 && command.action !== 'mouseReleased'
      : command.type === 'compose' && command.text !== '';
  return isHolding ? HELD_MS : REST_MS[isByMouse(command) ? 'mouse' : 'keyboard'];
}

interface PageInputDeps {
  session: DevToolsSession;
  /** The frames of other sites, each with a focus of its own. */
  foreignFrames(): readonly { session: DevToolsSession }[];
  clipboard: BrowserClipboard;
  onCopied(content: ClipboardContent): void;
  /** Called before the page gets what the user does. */
  onAction(): void;
}

/**
 * Lets one hand at a time operate a page: the user's input waits for the agent's action, which waits until the user
 * rests. The browser keeps the order of input, except for what takes several steps.
 */
export class PageInput {
  readonly #deps: PageInputDeps;
  /** What takes several steps. The user's later input waits for it. */
  #steps: Promise<unknown> = Promise.resolve();
  /** Ends the agent's turn. */
  #endTurn: (() => void) | undefined;
  readonly #turnEnded = new Occurrence();
  #patience: NodeJS.Timeout | undefined;
  readonly #restsAt = { mouse: 0, keyboard: 0 };
  /** Whether the user has clicked or typed since the agent's last click. */
  #hasUsersFocus = false;

  constructor(deps: PageInputDeps) {
    this.#deps = deps;
  }

  get hasUsersFocus(): boolean {
    return this.#hasUsersFocus;
  }

  send(command: InputCommand): Promise<unknown> {
    this.#restsAt[isByMouse(command) ? 'mouse' : 'keyboard'] = Date.now() + restAfter(command);
    const isMove = command.type === 'mouse' && command.action === 'mouseMoved';
    let ready = isMove ? this.#steps : this.whenFree();
    if (!isByMouse(command)) this.#steps = ready = ready.then(() => this.#returnFocus());
    const sent = ready.then(() => {
      if (isAction(command)) {
        this.#hasUsersFocus = true;
        this.#deps.onAction();
      }
      return isCopy(command) ? this.#copy(command) : this.#send(command);
    });
    const hasSteps = command.type === 'paste' || command.type === 'drop' || isCopy(command);
    if (hasSteps) this.#steps = sent.catch(() => undefined);
    return sent;
  }

  /** Resolves when the user can go on. */
  whenFree(): Promise<unknown> {
    if (this.#endTurn) this.#patience ??= setTimeout(this.#endTurn, PATIENCE_MS);
    return this.#steps;
  }

  /** See `GuestPage.takeTurn`. */
  async takeTurn<T>(act: () => Promise<T>, signal?: AbortSignal): Promise<T> {
    for (const deadline = Date.now() + BUSY_MS; this.#endTurn || this.#isBusy(); await delay(BUSY_POLL_MS, signal)) {
      if (Date.now() > deadline)
        throw new ZarnError('用户正在操作这个页面，没有执行。先做别的，过一会儿再试', 'BAD_REQUEST');
    }
    const end = () => {
      if (this.#endTurn !== end) return;
      clearTimeout(this.#patience);
      this.#endTurn = this.#patience = undefined;
      this.#turnEnded.happen();
    };
    this.#endTurn = end;
    this.#steps = Promise.all([this.#steps, this.#turnEnded.next()]);
    // The page answers in order, and each action begins with a question to it.
    const expression = keepFocusScript(this.#hasUsersFocus);
    for (const session of this.#sessions) session.send('Runtime.evaluate', { expression }).catch(() => undefined);
    return act().finally(end);
  }

  /** Call before each input of the agent. Throws outside of its turn. */
  requireTurn(isClick: boolean): void {
    if (!this.#endTurn)
      throw new ZarnError('用户开始操作这个页面，只执行了一部分。用 snapshot 看看做到了哪里', 'BAD_REQUEST');
    if (isClick) this.#hasUsersFocus = false;
  }

  #isBusy(): boolean {
    return Date.now() < Math.max(this.#restsAt.mouse, this.#restsAt.keyboard);
  }

  /** The agent's clicks take the focus, but what the user types belongs where they were. */
  async #returnFocus(): Promise<void> {
    if (this.#hasUsersFocus) return;
    const frames = this.#deps.foreignFrames();
    const returnIn = (session: DevToolsSession) => session.send('Runtime.evaluate', { expression: RETURN_FOCUS });
    const run = async () => {
      // A frame can have the focus only after the page around it.
      const { result } = await returnIn(this.#deps.session);
      // Not one after the other, because a page may have dozens of busy ones.
      if (result.value === true) await Promise.all(frames.map(({ session }) => returnIn(session)));
    };
    await withTimeout(run(), STUCK_MS, () => undefined).catch(() => undefined);
  }

  get #sessions(): DevToolsSession[] {
    return [this.#deps, ...this.#deps.foreignFrames()].map(({ session }) => session);
  }

  /** Reads what the key has copied before the next input, because pasting replaces it. */
  async #copy(command: InputCommand): Promise<void> {
    const copy = () => withTimeout(this.#send(command), STUCK_MS, () => undefined);
    this.#deps.onCopied(await this.#deps.clipboard.takeFrom(copy));
  }

  #send(command: InputCommand): Promise<unknown> {
    switch (command.type) {
      case 'mouse': {
        const { type: _, action, ...mouse } = command;
        return this.#deps.session.send('Input.dispatchMouseEvent', { type: action, ...mouse });
      }
      case 'key':
        return this.#deps.session.send('Input.dispatchKeyEvent', toKeyEvent(command));
      case 'compose': {
        const { text } = command;
        const selection = { selectionStart: text.length, selectionEnd: text.length };
        return this.#deps.session.send('Input.imeSetComposition', { text, ...selection });
      }
      case 'insert':
        return this.#deps.session.send('Input.insertText', { text: command.text });
      case 'paste':
        return this.#paste(command);
      case 'drop':
        return withTimeout(this.#drop(command), STUCK_MS, () => undefined);
      default:
        throw command satisfies never;
    }
  }

  /** The page has to accept the files before they are dropped. */
  async #drop({ x, y, files }: InputCommand & { type: 'drop' }): Promise<void> {
    const data = { items: [], files, dragOperationsMask: COPY };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await this.#deps.session.send('Input.dispatchDragEvent', { type, x, y, data });
  }

  #paste({ text, html, png }: ClipboardContent): Promise<void> {
    const press = () =>
      Promise.all([
        this.#deps.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...PASTE_KEY }),
        this.#deps.session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...PASTE_KEY }),
      ]);
    return this.#deps.clipboard.lend({ text, html, png }, () => withTimeout(press(), STUCK_MS, () => undefined));
  }
}

function toKeyEvent({
  action,
  key,
  code,
  keyCode,
  modifiers,
  location,
  isRepeated,
  text,
}: KeyInput): Protocol.Input.DispatchKeyEventRequest {
  return {
    type: action === 'keyDown' && !text ? 'rawKeyDown' : action,
    key,
    code,
    windowsVirtualKeyCode: keyCode,
    modifiers,
    location,
    autoRepeat: isRepeated,
    text,
  };
}
