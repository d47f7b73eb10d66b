/** Where the interface and an embedded page meet: one socket for each page, opened with the page's ticket. */
export const EMBEDDED_PATH = '/embedded';

/** From the interface to the page. Places and sizes are in the pixels of the page. */
export type EmbeddedCommand =
  | { type: 'view'; width: number; height: number; colorScheme: 'light' | 'dark' }
  | { type: 'navigate'; url: string }
  | { type: 'focus'; hasFocus: boolean }
  /** The last picture is on the screen, and the next one may come. */
  | { type: 'drawn' }
  | ({ type: 'mouse' } & MouseInput)
  | ({ type: 'key' } & KeyInput)
  /** What an input method would write if it were asked now. */
  | { type: 'compose'; text: string }
  | { type: 'insert'; text: string }
  | { type: 'copy'; isCut: boolean }
  | { type: 'answerDialog'; isAccepted: boolean };

export interface MouseInput {
  action: 'mousePressed' | 'mouseReleased' | 'mouseMoved' | 'mouseWheel';
  x: number;
  y: number;
  button: 'none' | 'left' | 'middle' | 'right' | 'back' | 'forward';
  /** Which are held down, as a sum of bits. */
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
  /** What the key writes; empty for one that only does something. */
  text: string;
}

/** From the page to the interface, besides its pictures: these are PNG files. */
export type EmbeddedEvent =
  | { type: 'start'; url: string }
  | { type: 'dom-ready' }
  | { type: 'finish' }
  | { type: 'fail'; errorDescription: string; isMainFrame: boolean; url: string }
  | { type: 'gone'; reason: string }
  | { type: 'message'; channel: string; text: string }
  /** How the pointer looks where it is. */
  | { type: 'cursor'; cursor: string }
  /** Below the field that takes the keyboard: where an input method shows its candidates. */
  | { type: 'caret'; x: number; y: number }
  | { type: 'copied'; text: string }
  | { type: 'dialog'; kind: 'alert' | 'confirm'; message: string };
