import type { Protocol } from 'devtools-protocol';
import { delay } from '#shared/lib/async';
import { PAGE_ORIGIN } from '../page-origin.ts';
import type { Bounds, Display, WindowPlacement, WindowState } from './bounds.ts';
import type { Page } from './pages.ts';

const WATCH_MS = 1000;
const SETTLE_STEP_MS = 20;
const SETTLE_TIMEOUT_MS = 160;

/** Controls the native window. Every method waits while the window opens, and rejects while it is closed. */
export class ShellWindow {
  readonly #page: () => Promise<Page>;

  constructor(page: () => Promise<Page>) {
    this.#page = page;
  }

  async getPlacement(): Promise<WindowPlacement> {
    // The fields are optional only in requests.
    const { left, top, width, height, windowState } = (await this.#find()).bounds as Required<Protocol.Browser.Bounds>;
    return { bounds: { x: left, y: top, width, height }, state: windowState };
  }

  async getDisplays(): Promise<Display[]> {
    const { session } = await this.#page();
    const { screenInfos } = await session.send('Emulation.getScreenInfos');
    return screenInfos.map((screen) => ({
      bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
      workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
      scaleFactor: screen.devicePixelRatio,
    }));
  }

  /** Restores the window first, because the browser only positions windows in the normal state. */
  async setBounds({ x, y, width, height }: Bounds): Promise<void> {
    await this.setState('normal');
    await this.#change({ left: x, top: y, width, height });
  }

  /** Returns the resulting state, since the window manager may refuse the change. */
  async setState(state: WindowState): Promise<WindowState> {
    let { state: current } = await this.getPlacement();
    if (current === state) return current;
    await this.#change({ windowState: state });
    for (let waited = 0; current !== state && waited < SETTLE_TIMEOUT_MS; waited += SETTLE_STEP_MS) {
      await delay(SETTLE_STEP_MS);
      current = (await this.getPlacement()).state;
    }
    return current;
  }

  /** Whether the window is focused and not minimized. */
  async isForeground(): Promise<boolean> {
    const { session } = await this.#page();
    if ((await this.getPlacement()).state === 'minimized') return false;
    const { result } = await session.send('Runtime.evaluate', {
      expression: 'document.hasFocus()',
    });
    return result.value === true;
  }

  async focus(): Promise<void> {
    const { session } = await this.#page();
    if ((await this.getPlacement()).state === 'minimized') await this.setState('normal');
    await session.send('Page.bringToFront');
  }

  async close(): Promise<void> {
    const { session } = await this.#page();
    await session.send('Page.close');
  }

  /** The browser lets a page refuse to close only after the user has interacted with it. This counts as that. */
  async allowCloseGuard(): Promise<void> {
    const { session } = await this.#page();
    await session.send('Runtime.evaluate', { expression: '0', userGesture: true });
  }

  async allowLocalFonts(): Promise<void> {
    const { session } = await this.#page();
    const permission = { name: 'local-fonts' };
    await session.send('Browser.setPermission', { permission, setting: 'granted', origin: PAGE_ORIGIN });
  }

  /** Pastes into the focused field. The command travels with a key event that has no key. */
  async paste(): Promise<void> {
    const { session } = await this.#page();
    await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: ['paste'] });
  }

  /** Reports every placement change until the window closes, whether made by the user or by code. */
  async watch(listener: (placement: WindowPlacement) => void): Promise<void> {
    const { session } = await this.#page();
    let last = '';
    const check = async () => {
      const placement = await this.getPlacement();
      const text = JSON.stringify(placement);
      if (text !== last) listener(placement);
      last = text;
    };
    const checkOpenWindow = () => void check().catch(() => undefined);
    // The browser reports resizes but not moves, so the position is polled.
    session.on('Page.frameResized', checkOpenWindow);
    const timer = setInterval(checkOpenWindow, WATCH_MS);
    void session.closed.then(() => clearInterval(timer));
  }

  async #find(): Promise<Protocol.Browser.GetWindowForTargetResponse> {
    const { session } = await this.#page();
    return session.send('Browser.getWindowForTarget');
  }

  async #change(bounds: Protocol.Browser.Bounds): Promise<void> {
    const { session } = await this.#page();
    const { windowId } = await this.#find();
    await session.send('Browser.setWindowBounds', { windowId, bounds });
  }
}
