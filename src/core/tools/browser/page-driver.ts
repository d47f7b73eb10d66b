import type { Protocol } from 'devtools-protocol';
import { withTimeout } from '#shared/lib/async';
import { ZarnError, errorMessage } from '#shared/lib/errors';
import type { GuestPage } from '#shell';
import type { ActionTarget, BrowserTabAction } from './action.ts';
import { type KeyMapping, mapKeyPress } from './keys.ts';
import { type PageScript, buildResolveRefScript, buildSetControlValueScript } from './page-scripts.ts';

export const TIMEOUT_ACT_MS = 10_000;
const TIMEOUT_NAVIGATE_MS = 30_000;
const TIMEOUT_SCREENSHOT_MS = 15_000;

const NO_BUTTON = { button: 'none', buttons: 0, clickCount: 0 } as const;
const CLEAR_KEYS: KeyMapping[] = [
  { key: 'Control', code: 'ControlLeft', windowsVirtualKeyCode: 17, modifiers: 2 },
  { key: 'a', code: 'KeyA', windowsVirtualKeyCode: 65, modifiers: 2 },
  { key: 'Delete', code: 'Delete', windowsVirtualKeyCode: 46 },
];
const TO_END: KeyMapping = { key: 'End', code: 'End', windowsVirtualKeyCode: 35, modifiers: 2 };

export class BrowserControlError extends ZarnError {}

export const badRequest = (message: string) => new BrowserControlError(message, 'BAD_REQUEST');

function limited<T>(work: Promise<T>, ms: number, code = 'TIMEOUT'): Promise<T> {
  return withTimeout(work, ms, () => {
    throw new BrowserControlError(`命令超时（${ms}ms）`, code);
  });
}

/** Runs the agent's commands on one page. Each has a timeout, because a hung page never responds. */
export class PageDriver {
  readonly #page: GuestPage;

  constructor(page: GuestPage) {
    this.#page = page;
  }

  evalJs<T>(script: PageScript<T>): Promise<T> {
    return limited(this.#page.evaluate(script) as Promise<T>, TIMEOUT_ACT_MS, 'BAD_REQUEST');
  }

  load(url: string): Promise<void> {
    const loaded = this.#page.load(url).catch((error: unknown) => {
      throw badRequest(`导航失败: ${errorMessage(error)}`);
    });
    return limited(loaded, TIMEOUT_NAVIGATE_MS);
  }

  async screenshot(): Promise<string> {
    return (await limited(this.#sendCdp('Page.captureScreenshot', { format: 'png' }), TIMEOUT_SCREENSHOT_MS)).data;
  }

  async act(action: BrowserTabAction): Promise<void> {
    switch (action.action) {
      case 'click':
        return this.#dispatchClick(await this.#resolvePoint(action), action.doubleClick ? 2 : 1);
      case 'hover':
        return this.#mouse({ type: 'mouseMoved', ...(await this.#resolvePoint(action)), ...NO_BUTTON });
      case 'type':
        await this.#dispatchClick(await this.#resolvePoint(action), 1);
        if (!action.append) for (const key of CLEAR_KEYS) await this.#press(key);
        // The click has put the caret in the middle of the field.
        else if (action.ref) await this.#press(TO_END);
        if (action.text) await this.#input(() => this.#sendCdp('Input.insertText', { text: action.text }));
        return;
      case 'press': {
        const mapping = mapKeyPress(action.key);
        if (!mapping) throw badRequest(`不支持的按键：${action.key}`);
        return this.#press(mapping);
      }
      case 'scroll': {
        const { ref, deltaX = 0, deltaY = 0 } = action;
        const point = ref ? await this.#resolvePoint({ ref }) : { x: 0, y: 0 };
        if (!deltaX && !deltaY) throw badRequest('scroll 需要 deltaX/deltaY');
        return this.#mouse({ type: 'mouseWheel', ...point, deltaX, deltaY, ...NO_BUTTON });
      }
      case 'select':
        return this.#setValue(action.ref, action.value);
      case 'check':
        return this.#setValue(action.ref, String(action.checked));
      default:
        throw badRequest('未知动作');
    }
  }

  async #resolvePoint({ ref, x, y }: ActionTarget): Promise<{ x: number; y: number }> {
    const point = ref ? await this.evalJs(buildResolveRefScript(ref)) : { x, y };
    if (point.x !== undefined && point.y !== undefined) return { x: point.x, y: point.y };
    if (!ref) throw badRequest('需要 ref 或 x/y');
    throw new BrowserControlError(`引用已失效：${ref}（页面可能已跳转，请重新 snapshot）`, 'STALE_REF');
  }

  async #setValue(ref: string, value: string): Promise<void> {
    const { error } = await this.evalJs(buildSetControlValueScript(ref, value));
    if (error === 'stale-ref') throw new BrowserControlError(`引用已失效：${ref}（请重新 snapshot）`, 'STALE_REF');
    if (error) throw badRequest(`目标元素不支持该操作：${ref}`);
  }

  /** The browser keeps the order of input events, so they need not wait for each other. */
  async #dispatchClick(point: { x: number; y: number }, clickCount: number): Promise<void> {
    await Promise.all([
      this.#mouse({ type: 'mouseMoved', ...point, ...NO_BUTTON }),
      this.#mouse({ type: 'mousePressed', ...point, button: 'left', buttons: 1, clickCount }),
      this.#mouse({ type: 'mouseReleased', ...point, button: 'left', buttons: 0, clickCount }),
    ]);
  }

  async #press(mapping: KeyMapping): Promise<void> {
    const send = (type: Protocol.Input.DispatchKeyEventRequest['type'], text?: string) =>
      this.#input(() => this.#sendCdp('Input.dispatchKeyEvent', { type, ...mapping, text }));
    const isPrintable = mapping.key.length === 1 && !mapping.modifiers;
    // Without its text, Enter neither submits a form nor breaks a line.
    const down =
      mapping.key === 'Enter'
        ? [send('keyDown', '\r')]
        : isPrintable
          ? [send('keyDown'), send('char', mapping.key)]
          : [send('rawKeyDown')];
    await Promise.all([...down, send('keyUp')]);
  }

  #mouse(event: Protocol.Input.DispatchMouseEventRequest): Promise<void> {
    return this.#input(() => this.#sendCdp('Input.dispatchMouseEvent', event));
  }

  /** An event that opens a dialog has arrived, although the browser confirms it only when the dialog closes. */
  async #input(send: () => Promise<unknown>): Promise<void> {
    if (this.#page.dialog()) throw badRequest('页面有弹窗在等待用户回答');
    await limited(Promise.race([send(), this.#page.nextDialog()]), TIMEOUT_ACT_MS);
  }

  readonly #sendCdp: GuestPage['send'] = (method, ...params) =>
    this.#page.send(method, ...params).catch((error: unknown) => {
      throw badRequest(`CDP ${method} 失败: ${errorMessage(error)}`);
    });
}
