import type { Protocol } from 'devtools-protocol';
import { delay, withTimeout } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import type { GuestPage } from '#shell';
import type { ActionTarget, BrowserTabAction } from './action.ts';
import { type KeyMapping, mapKeyPress } from './keys.ts';
import { BrowserControlError, PageAccess, badRequest } from './page-access.ts';
import {
  buildFocusedFieldScript,
  buildInspectTargetScript,
  buildMovingScript,
  buildPasteIntoCodeScript,
  buildResolveRefScript,
  buildScrollScript,
  buildSetControlValueScript,
} from './page-scripts.ts';
import type { Point } from './page/page-tree.ts';
import type { BrowserSnapshot } from './page/snapshot/snapshot.ts';

const TIMEOUT_NAVIGATE_MS = 30_000;
/** How long a page that can be used already may go on loading. */
const FULL_LOAD_MS = 10_000;
/** How long the fading-out of a closed dialog may take. */
const UNCOVER_MS = 1000;
const REACTION_MS = 1000;
const POLL_MS = 50;
/** How long after its cause the browser may report a download or a request for a file. */
const REFUSAL_MS = 150;
const MAX_REPORTED_VALUE = 100;

const NO_BUTTON = { button: 'none', buttons: 0, clickCount: 0 } as const;
const CLEAR_KEYS: KeyMapping[] = [
  { key: 'Control', code: 'ControlLeft', windowsVirtualKeyCode: 17, modifiers: 2 },
  { key: 'a', code: 'KeyA', windowsVirtualKeyCode: 65, modifiers: 2 },
  { key: 'Delete', code: 'Delete', windowsVirtualKeyCode: 46 },
];
/** What a page sees of a key that an input method handles. */
const COMPOSING_KEY: KeyMapping = { key: 'Process', code: '', windowsVirtualKeyCode: 229 };
const TO_END: KeyMapping = { key: 'End', code: 'End', windowsVirtualKeyCode: 35, modifiers: 2 };
const REFUSALS = {
  download: '页面要下载文件，已被拒绝：内置浏览器不能下载文件',
  file: '页面要用户选择文件。请用户在页签里自己点击这里并选择',
};

const staleRef = (what: string) => new BrowserControlError(`引用已失效：${what}`, 'STALE_REF');

/** What an action has caused, where its success alone doesn't tell. */
export interface ActionReport {
  value?: string;
  scrolled?: Point;
}

/** Carries out the agent's commands on one page. */
export class PageDriver {
  readonly access: PageAccess;
  readonly #page: GuestPage;
  #refused: keyof typeof REFUSALS | undefined;

  constructor(page: GuestPage) {
    this.#page = page;
    this.access = new PageAccess(page);
    page.onRefused((refused) => (this.#refused = refused));
  }

  /** A picture or script that never arrives keeps many pages loading, although they can be used. */
  async load(url: string, hasArrived: () => boolean): Promise<void> {
    this.#refused = undefined;
    const loaded = this.#page.load(url).then(
      () => true,
      async (error: unknown) => {
        await delay(REFUSAL_MS);
        throw badRequest(`导航失败: ${this.#refused ? REFUSALS[this.#refused] : errorMessage(error)}`);
      },
    );
    const isParsed = () => this.#page.evaluate(`document.readyState !== 'loading'`).catch(() => false);
    const start = Date.now();
    while (Date.now() < start + TIMEOUT_NAVIGATE_MS) {
      if (await withTimeout(loaded, REACTION_MS, () => false)) return;
      const dialog = this.#page.dialog();
      // The question whether to leave the old page, or one that the new page asks while it loads.
      if (dialog && (dialog.kind === 'beforeunload' || hasArrived())) throw badRequest(this.access.question()!);
      const isLate = Date.now() > start + FULL_LOAD_MS;
      if (isLate && hasArrived() && (await withTimeout(isParsed(), REACTION_MS, () => false))) return;
    }
    throw new BrowserControlError(`命令超时（${TIMEOUT_NAVIGATE_MS}ms）`, 'TIMEOUT');
  }

  async snapshot(max?: number): Promise<BrowserSnapshot> {
    await this.#settle();
    return this.access.snapshot(max);
  }

  /** Says once what the page has asked for in vain, or is asking the user now. */
  takeNotice(): { notice?: string } {
    const notice = this.access.question() ?? (this.#refused && REFUSALS[this.#refused]);
    this.#refused = undefined;
    return notice ? { notice } : {};
  }

  async act(action: BrowserTabAction): Promise<ActionReport> {
    const report = await this.#perform(action);
    if (action.action === 'click') await delay(REFUSAL_MS);
    return report;
  }

  async #perform(action: BrowserTabAction): Promise<ActionReport> {
    switch (action.action) {
      case 'click':
        await this.#click(await this.#resolvePoint(action), action.doubleClick);
        return {};
      case 'hover':
        await this.access.mouse({ type: 'mouseMoved', ...(await this.#resolvePoint(action)), ...NO_BUTTON });
        return {};
      case 'type':
        return this.#type(action);
      case 'press': {
        const mapping = mapKeyPress(action.key);
        if (!mapping) throw badRequest(`不支持的按键：${action.key}`);
        await this.#press(mapping);
        return {};
      }
      case 'scroll':
        return this.#scroll(action);
      case 'select':
        await this.#setValue(action.ref, action.value);
        return {};
      case 'check':
        await this.#check(action.ref, action.checked);
        return {};
      default:
        throw badRequest('未知动作');
    }
  }

  /** A list or dialog that is just opening has neither its place nor its full content. */
  async #settle(): Promise<void> {
    for (const deadline = Date.now() + REACTION_MS; Date.now() < deadline; await delay(POLL_MS)) {
      if (!(await this.access.evaluate(buildMovingScript()))) return;
    }
  }

  async #resolvePoint({ ref, x, y }: ActionTarget): Promise<Point> {
    if (!ref) {
      if (x === undefined || y === undefined) throw badRequest('需要 ref 或 x/y');
      return { x, y };
    }
    await this.#settle();
    // What covers the element may be a dialog that is just closing.
    for (const deadline = Date.now() + UNCOVER_MS; ; await delay(POLL_MS)) {
      const found = await this.access.evaluateAt(ref, buildResolveRefScript);
      if ('x' in found) {
        const origin = await this.access.originOf(ref);
        return { x: origin.x + found.x, y: origin.y + found.y };
      }
      if (found.error !== 'covered') throw staleRef(`${ref}（页面可能已跳转，请重新 snapshot）`);
      const reason = found.by ? `被“${found.by}”挡住` : '在能看到的范围之外';
      if (Date.now() > deadline) throw badRequest(`${ref} ${reason}，没有点击`);
    }
  }

  async #setValue(ref: string, value: string): Promise<void> {
    const result = await this.access.evaluateAt(ref, (own) => buildSetControlValueScript(own, value));
    if (!('error' in result)) return;
    if (result.error === 'stale-ref') throw staleRef(`${ref}（请重新 snapshot）`);
    throw badRequest(`目标元素不支持该操作：${ref}${result.reason ? `（${result.reason}）` : ''}`);
  }

  async #inspect(ref: string) {
    const target = await this.access.evaluateAt(ref, buildInspectTargetScript);
    if ('error' in target) throw staleRef(`${ref}（请重新 snapshot）`);
    return target;
  }

  /** Clicks like a user, because many pages ignore a state that a script has set. */
  async #check(ref: string, checked: boolean): Promise<void> {
    const target = await this.#inspect(ref);
    if (target.kind !== 'toggle') return this.#setValue(ref, String(checked));
    if (target.checked === checked) return;
    await this.#click(await this.#resolvePoint({ ref }));
    for (const deadline = Date.now() + REACTION_MS; Date.now() < deadline; await delay(POLL_MS)) {
      const now = await this.#inspect(ref);
      if (now.kind === 'toggle' && now.checked === checked) return;
    }
    throw badRequest(`点击后 ${ref} 的状态没有变化`);
  }

  async #type(action: BrowserTabAction & { action: 'type' }): Promise<ActionReport> {
    const { ref, text, append } = action;
    const target = ref ? await this.#inspect(ref) : undefined;
    if (target?.kind === 'locked') throw badRequest(`不能在 ${ref} 输入：${target.reason}`);
    if (target?.kind === 'toggle') throw badRequest(`不能在 ${ref} 输入：用 check 勾选`);
    if (ref && target?.kind === 'value') {
      await this.#setValue(ref, text);
      return {};
    }
    const field = await this.#openField(await this.#resolvePoint(action), target?.kind === 'other');
    if (field.ref) {
      await this.#setValue(field.ref, text);
      return { value: (await this.#readField())?.value };
    }
    if (!append) await this.#clear();
    // The click has put the caret in the middle of the field.
    else if (ref) await this.#press(TO_END);
    await this.#enter(text);
    // Editors that turn the lines into paragraphs may leave the caret before the last character.
    if (ref && text.includes('\n')) await this.#press(TO_END);
    const value = (await this.#readField())?.value;
    return value ? { value: value.slice(0, MAX_REPORTED_VALUE) } : {};
  }

  #readField() {
    return this.access.evaluate(buildFocusedFieldScript());
  }

  /** Clicks, and returns the field that has the focus then. The cells of many tables become fields on a double click. */
  async #openField(point: Point, mayBeCell: boolean) {
    await this.#click(point);
    let field = await this.#readField();
    if (!field && mayBeCell) {
      await this.#clickOnce(point, 2);
      field = await this.#readField();
    }
    if (!field) throw badRequest('点击后没有出现可以输入的框');
    return field;
  }

  async #enter(text: string): Promise<void> {
    const isPasted = await this.access.evaluate(buildPasteIntoCodeScript(text));
    if (isPasted) return;
    // Many older pages read a field only when a key is released.
    await this.access.key({ type: 'rawKeyDown', ...COMPOSING_KEY });
    await this.access.insert(text);
    await this.access.key({ type: 'keyUp', ...COMPOSING_KEY });
  }

  /** Online tables move the caret to the end of a cell a moment after its field has opened, which undoes a selection. */
  async #clear(): Promise<void> {
    for (const deadline = Date.now() + REACTION_MS; Date.now() < deadline; await delay(POLL_MS)) {
      for (const key of CLEAR_KEYS) await this.#press(key);
      if (!(await this.#readField())?.value.trim()) return;
    }
  }

  /** Reports how far the page has moved, since the wheel turns in vain at the end of a page. */
  async #scroll({ ref, deltaX = 0, deltaY = 0 }: BrowserTabAction & { action: 'scroll' }): Promise<ActionReport> {
    const point = ref ? await this.#resolvePoint({ ref }) : undefined;
    if (!deltaX && !deltaY) throw badRequest('scroll 需要 deltaX/deltaY');
    const { at, scrolled: before } = await this.access.evaluate(buildScrollScript(point));
    await this.access.mouse({ type: 'mouseWheel', ...at, deltaX, deltaY, ...NO_BUTTON });
    let moved = { x: 0, y: 0 };
    for (const deadline = Date.now() + REACTION_MS; Date.now() < deadline;) {
      await delay(POLL_MS);
      const { scrolled } = await this.access.evaluate(buildScrollScript(at));
      const next = { x: Math.round(scrolled.x - before.x), y: Math.round(scrolled.y - before.y) };
      const hasSettled = (moved.x || moved.y) && next.x === moved.x && next.y === moved.y;
      moved = next;
      if (hasSettled) break;
    }
    return { scrolled: moved };
  }

  /** Many pages recognise a double click by its first click. */
  async #click(point: Point, isDouble = false): Promise<void> {
    await this.#clickOnce(point, 1);
    if (isDouble) await this.#clickOnce(point, 2);
  }

  /** The browser keeps the order of input events, so they need not wait for each other. */
  async #clickOnce(point: Point, clickCount: number): Promise<void> {
    await Promise.all([
      this.access.mouse({ type: 'mouseMoved', ...point, ...NO_BUTTON }),
      this.access.mouse({ type: 'mousePressed', ...point, button: 'left', buttons: 1, clickCount }),
      this.access.mouse({ type: 'mouseReleased', ...point, button: 'left', buttons: 0, clickCount }),
    ]);
  }

  async #press(mapping: KeyMapping): Promise<void> {
    const send = (type: Protocol.Input.DispatchKeyEventRequest['type'], text?: string) =>
      this.access.key({ type, ...mapping, text });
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
}
