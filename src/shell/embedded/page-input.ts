import type { Protocol } from 'devtools-protocol';
import type { ClipboardContent, EmbeddedCommand, KeyInput } from '#shared/desktop/embedded';
import { withTimeout } from '#shared/lib/async';
import type { DevToolsSession } from '../browser/devtools-session.ts';
import type { BrowserClipboard } from './clipboard.ts';

export type InputCommand = EmbeddedCommand & { type: 'mouse' | 'key' | 'compose' | 'insert' | 'paste' | 'drop' };

const INPUTS = new Set<EmbeddedCommand['type']>(['mouse', 'key', 'compose', 'insert', 'paste', 'drop']);
const PASTE_KEY = { key: 'v', code: 'KeyV', windowsVirtualKeyCode: 86, modifiers: 2 };
/** A page that takes longer to copy or take something is stuck. */
const STUCK_MS = 1000;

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

/** Sends the user's input to a page. The browser keeps its order, except for what takes several steps. */
export class PageInput {
  readonly #session: DevToolsSession;
  readonly #clipboard: BrowserClipboard;
  readonly #onCopied: (content: ClipboardContent) => void;
  /** Input that takes several steps. Later input waits for it. */
  #steps: Promise<unknown> = Promise.resolve();

  constructor(session: DevToolsSession, clipboard: BrowserClipboard, onCopied: (content: ClipboardContent) => void) {
    this.#session = session;
    this.#clipboard = clipboard;
    this.#onCopied = onCopied;
  }

  send(command: InputCommand): Promise<unknown> {
    const hasSteps = command.type === 'paste' || command.type === 'drop' || isCopy(command);
    const sent = this.#steps.then(() => (isCopy(command) ? this.#copy(command) : this.#send(command)));
    if (hasSteps) this.#steps = sent.catch(() => undefined);
    return sent;
  }

  /** Reads what the key has copied before the next input, because pasting replaces it. */
  async #copy(command: InputCommand): Promise<void> {
    const copy = () => withTimeout(this.#send(command), STUCK_MS, () => undefined);
    this.#onCopied(await this.#clipboard.takeFrom(copy));
  }

  #send(command: InputCommand): Promise<unknown> {
    switch (command.type) {
      case 'mouse': {
        const { type: _, action, ...mouse } = command;
        return this.#session.send('Input.dispatchMouseEvent', { type: action, ...mouse });
      }
      case 'key':
        return this.#session.send('Input.dispatchKeyEvent', toKeyEvent(command));
      case 'compose': {
        const { text } = command;
        const selection = { selectionStart: text.length, selectionEnd: text.length };
        return this.#session.send('Input.imeSetComposition', { text, ...selection });
      }
      case 'insert':
        return this.#session.send('Input.insertText', { text: command.text });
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
      await this.#session.send('Input.dispatchDragEvent', { type, x, y, data });
  }

  #paste({ text, html, png }: ClipboardContent): Promise<void> {
    const press = () =>
      Promise.all([
        this.#session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...PASTE_KEY }),
        this.#session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...PASTE_KEY }),
      ]);
    return this.#clipboard.lend({ text, html, png }, () => withTimeout(press(), STUCK_MS, () => undefined));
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
