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
  | { type: 'copy'; isCut: boolean }
  /** The value that the user chose in the picker that the page last asked for. */
  | { type: 'choose'; value: string }
  | { type: 'answerDialog'; isAccepted: boolean };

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
  /** The CSS cursor under the pointer. */
  | { type: 'cursor'; cursor: string }
  /** The bottom left of the focused field, where the IME shows its candidates. */
  | { type: 'caret'; x: number; y: number }
  /** The user has copied the selection or, with `byPage`, a script of the page has copied something. */
  | { type: 'copied'; text: string; byPage?: true }
  | ({ type: 'picker' } & FieldPicker)
  | { type: 'dialog'; kind: 'alert' | 'confirm'; message: string }
  | { type: 'dialog-closed' };
