import type { SettledPath } from '../bridge/files.ts';

/** WebSocket path for embedded pages. Each page has its own socket, authorized by a ticket. */
export const EMBEDDED_PATH = '/embedded';

/** Sent from the renderer to an embedded page. Coordinates and sizes are in the page's CSS pixels. */
export type EmbeddedCommand =
  | { type: 'view'; width: number; height: number; colorScheme: 'light' | 'dark' }
  | { type: 'navigate'; url: string }
  /** Moves through the history. 0 reloads. */
  | { type: 'go'; offset: number }
  /** Runs a script as a user gesture. Its awaited value comes back in an "evaluated" event with the same id. */
  | { type: 'evaluate'; id: number; script: string }
  /** A hidden page keeps running, but sends no frames. */
  | { type: 'visible'; isVisible: boolean }
  | { type: 'focus'; hasFocus: boolean }
  /** Acknowledges the last frame so that the next one can be sent. */
  | { type: 'drawn' }
  | ({ type: 'mouse' } & MouseInput)
  | ({ type: 'key' } & KeyInput)
  /** The uncommitted IME composition text. */
  | { type: 'compose'; text: string }
  | { type: 'insert'; text: string }
  /** Presses Ctrl+V with this in the page's clipboard. */
  | ({ type: 'paste' } & ClipboardContent)
  /** The user has dropped files from another program on the page. */
  | { type: 'drop'; x: number; y: number; files: SettledPath[] }
  /** The files of the last "files" event, for the field that asked for them. */
  | { type: 'attach'; files: SettledPath[] }
  /** The value that the user chose in the picker that the page last asked for. */
  | { type: 'choose'; value: string }
  | { type: 'answerDialog'; isAccepted: boolean; text?: string }
  /** Asks whether leaving the page would lose changes. The answer comes in an "evaluated" event with the same id. */
  | { type: 'checkChanges'; id: number };

export interface MouseInput {
  action: 'mousePressed' | 'mouseReleased' | 'mouseMoved' | 'mouseWheel';
  x: number;
  y: number;
  button: 'none' | 'left' | 'middle' | 'right' | 'back' | 'forward';
  /** Bit mask of the pressed buttons. */
  buttons: number;
  clickCount: number;
  modifiers: number;
  deltaX: number;
  deltaY: number;
}

export interface KeyInput {
  action: 'keyDown' | 'keyUp';
  key: string;
  code: string;
  keyCode: number;
  modifiers: number;
  location: number;
  isRepeated: boolean;
  /** The text that the key inserts; empty for non-printing keys. */
  text: string;
}

/** What has been copied in a page, or is pasted into it. A missing part is empty. */
export interface ClipboardContent {
  text: string;
  html: string;
  /** A picture, in Base64. */
  png: string;
}

/** A question or message that stops the page's scripts until it is answered. */
export interface ScriptDialog {
  /** "beforeunload" asks whether to leave the page, which would lose changes. Its message is empty. */
  kind: 'alert' | 'confirm' | 'prompt' | 'beforeunload';
  message: string;
  /** What a prompt's text field contains at first. */
  defaultText: string;
}

/** A drop-down list, a calendar or a colour picker, which frames of the page don't contain. */
export interface FieldPicker {
  /** "select", or the type of an input element. */
  field: string;
  /** The index of the selected option, or the input's value. */
  value: string;
  limits: { min: string; max: string; step: string };
  options: { text: string; group: string; isDisabled: boolean; isHidden: boolean }[];
  /** The field's place in the page. */
  box: { left: number; top: number; width: number; height: number };
}

/** Sent from an embedded page to the renderer. Frames are sent separately, as binary PNG messages. */
export type EmbeddedEvent =
  /** The id by which the core knows the page. */
  | { type: 'attached'; pageId: number }
  | { type: 'start'; url: string }
  /** The main frame shows a new address, also within the same document. */
  | { type: 'navigated'; url: string }
  /** A load has ended without a new document, because it was a download or was cancelled. */
  | { type: 'stayed'; url: string }
  /** The main frame has a new document. `wasPosted` is set if it answers a form, which a reload would send again. */
  | { type: 'document'; wasPosted: boolean }
  /** Something was entered in the document. */
  | { type: 'edited' }
  | { type: 'history'; canGoBack: boolean; canGoForward: boolean }
  | { type: 'meta'; title: string; icons: string[] }
  | { type: 'evaluated'; id: number; value?: unknown; error?: string }
  | { type: 'dom-ready' }
  | { type: 'finish' }
  /** Follows "finish", and also ends a load that was cancelled, such as a download. */
  | { type: 'stop' }
  /** A download was refused. */
  | { type: 'download' }
  | { type: 'fail'; errorDescription: string; isMainFrame: boolean; url: string }
  | { type: 'gone'; reason: string }
  | { type: 'message'; channel: string; text: string }
  /** The CSS cursor under the pointer, and the tooltip of what is there, or an empty text. */
  | { type: 'cursor'; cursor: string; title: string }
  /** The bottom left of the focused field, where the IME shows its candidates. */
  | { type: 'caret'; x: number; y: number }
  /** The user or a script of the page has copied something. */
  | ({ type: 'copied' } & ClipboardContent)
  | ({ type: 'picker' } & FieldPicker)
  /** The user has chosen these files for a field of the page. */
  | { type: 'files'; paths: string[] }
  | ({ type: 'dialog' } & ScriptDialog)
  | { type: 'dialog-closed' };
