// These functions run in web pages, so each may use only its arguments and its own body.
import type { Point } from './page-tree.ts';
import type { Sight } from './sight.ts';

/** `now` is what the element's row says instead of what it said when the ref was given. */
export interface StaleRef {
  error: 'stale-ref';
  now?: string;
}

/** `by` is missing if the element is out of reach for another reason. */
export type ResolvedRef = (Point & { tag: string; isDisabled: boolean }) | StaleRef | { error: 'covered'; by?: string };

/** `isPlace` is set if only the place of the element matters, and not what it shows. */
export function resolveRef(ref: string, isPlace: boolean, sight: Sight): ResolvedRef {
  const element = sight.refs.get(ref);
  const now = isPlace ? undefined : sight.refs.changeOf(ref);
  if (!element || now !== undefined) return { error: 'stale-ref', now };
  // With a page's smooth scrolling, the element would be measured before it has arrived.
  const scroll = (block: ScrollLogicalPosition) =>
    sight.faceOf(element).scrollIntoView({ block, inline: 'nearest', behavior: 'instant' });
  let found: ReturnType<Sight['reach']> = { blocker: null };
  // At the edge of the view, a fixed header may cover it.
  for (const block of ['nearest', 'center'] as const) {
    scroll(block);
    const { width, height } = sight.faceOf(element).getBoundingClientRect();
    if (width < 1 && height < 1) return { error: 'stale-ref' };
    found = sight.reach(element);
    // A click on a button that takes none would hit what is behind it.
    const isPassedThrough = element.matches('button, a') && getComputedStyle(element).pointerEvents === 'none';
    const isDisabled = isPassedThrough || element.matches(':disabled, [aria-disabled=true]');
    if ('x' in found) return { ...found, tag: element.tagName.toLowerCase(), isDisabled };
  }
  let blocker = found.blocker;
  const textOf = (each: Element | null) => each && sight.textOf(each).replace(/\s+/g, ' ').trim().slice(0, 40);
  const name = blocker?.closest('[aria-label]')?.getAttribute('aria-label');
  while (blocker?.parentElement && !textOf(blocker) && !sight.contains(blocker.parentElement, element))
    blocker = blocker.parentElement;
  return {
    error: 'covered',
    by: name ?? (textOf(blocker) || blocker?.getAttribute('class') || blocker?.tagName.toLowerCase()),
  };
}

export type SetResult = { ok: true } | StaleRef | { error: 'bad-target'; reason?: string };

/**
 * Sets a list by the value or else by the text of an option, and any other field by its value. A list with several
 * choices keeps those it has.
 */
export function setControlValue(ref: string, value: string, sight: Sight): SetResult {
  const FORMATS: Record<string, string> = {
    date: '2026-01-31',
    month: '2026-01',
    week: '2026-W05',
    time: '09:30',
    'datetime-local': '2026-01-31T09:30',
    color: '#1677ff',
  };
  const element = sight.refs.get(ref);
  const now = sight.refs.changeOf(ref);
  if (!element || now !== undefined) return { error: 'stale-ref', now };
  try {
    // A frame has classes of its own.
    const view = element.ownerDocument.defaultView as Window & typeof globalThis;
    const kind = [view.HTMLSelectElement, view.HTMLInputElement, view.HTMLTextAreaElement].find(
      (each) => element instanceof each,
    );
    if (!kind) return { error: 'bad-target' };
    if (element.matches(':disabled')) return { error: 'bad-target', reason: '已禁用' };
    // Text in the field of a list that the page draws itself only searches in the list.
    if (element.matches('input[role=combobox]')) {
      return { error: 'bad-target', reason: '不是原生列表，先 click 打开，再 click 选项' };
    }
    const field = element as HTMLInputElement;
    let wanted = value;
    let choice: HTMLOptionElement | undefined;
    if (element.matches('select')) {
      const options = [...(element as HTMLSelectElement).options];
      const textOf = (option: HTMLOptionElement) => option.text.trim();
      choice = options.find((each) => each.value === value) ?? options.find((each) => textOf(each) === value.trim());
      const choices = options.map(textOf).join('、').slice(0, 1000);
      if (!choice) return { error: 'bad-target', reason: `没有这个选项，可选：${choices}` };
      if (choice.matches(':disabled')) return { error: 'bad-target', reason: `“${textOf(choice)}”不能选` };
      wanted = choice.value;
    }
    const isToggle = ['checkbox', 'radio'].includes(field.type);
    if (isToggle && field.checked !== (value === 'true')) {
      // Many pages, such as those built with React, notice only a click. It also causes the two events below.
      field.click();
      if (field.checked === (value === 'true')) return { ok: true };
    }
    if (field.type === 'range' && !Number.isFinite(Number.parseFloat(value))) {
      return { error: 'bad-target', reason: '要写成数字' };
    }
    const format = FORMATS[field.type];
    if (format && value) {
      // The browser silently replaces a value that it doesn't understand.
      const trial = field.cloneNode() as HTMLInputElement;
      trial.value = value;
      const isUnderstood = trial.value && (field.type !== 'color' || trial.value === value.toLowerCase());
      if (!isUnderstood) return { error: 'bad-target', reason: `要写成 ${format} 这样` };
    }
    // The class's setter bypasses a framework's wrapper on the instance, which would hide the change from the page.
    if (choice && (element as HTMLSelectElement).multiple) choice.selected = true;
    else Reflect.set(kind.prototype, isToggle ? 'checked' : 'value', isToggle ? value === 'true' : wanted, element);
    for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, { bubbles: true }));
    return { ok: true };
  } catch {
    return { error: 'bad-target' };
  }
}

export type Target =
  | StaleRef
  | { kind: 'toggle'; checked: boolean }
  /** A field that is set as a whole, such as a date. */
  | { kind: 'value' }
  /** A field that takes no text now. */
  | { kind: 'locked'; reason: string }
  | { kind: 'text' }
  /** Anything that may turn into a field when it is clicked, such as a cell. */
  | { kind: 'other' };

export function inspectTarget(ref: string, sight: Sight): Target {
  const element = sight.refs.get(ref);
  const now = sight.refs.changeOf(ref);
  if (!element || now !== undefined) return { error: 'stale-ref', now };
  const field = ((element as HTMLLabelElement).control ?? sight.toggleShownBy(element) ?? element) as HTMLInputElement;
  // Where a page draws its own switch, the state of the real field may lag behind.
  const state = field.getAttribute('aria-checked') ?? element.getAttribute('aria-checked');
  if (state !== null) return { kind: 'toggle', checked: state === 'true' };
  if (field.matches('input:is([type=checkbox], [type=radio])')) return { kind: 'toggle', checked: field.checked };
  if (field.matches(':disabled')) return { kind: 'locked', reason: '已禁用' };
  if (field.matches('select')) return { kind: 'locked', reason: '这是下拉列表，用 select 选择' };
  if (
    field.matches(
      'input:is([type=date], [type=month], [type=week], [type=time], [type=datetime-local], [type=color], [type=range])',
    )
  ) {
    return { kind: 'value' };
  }
  if (field.matches('[role=slider]') || element.querySelector('[role=slider]')) {
    return { kind: 'locked', reason: '这是滑块，用 click 选中后按 ArrowRight 或 ArrowLeft 调整' };
  }
  if (field.matches('input[type=file]')) return { kind: 'locked', reason: '文件只能由用户选择' };
  if (field.matches('a[href], button, summary, input:is([type=button], [type=submit], [type=reset], [type=image])')) {
    return { kind: 'locked', reason: '这里不能输入文字' };
  }
  if (field.matches('input, textarea')) {
    return field.readOnly ? { kind: 'locked', reason: '只读，先 click 再从打开的面板里选择' } : { kind: 'text' };
  }
  return (element as HTMLElement).isContentEditable ? { kind: 'text' } : { kind: 'other' };
}

/** Gives the element at a point, or else the one with the focus, the ref "target", and returns its text or tag. */
export function markTarget(point: Point | undefined, sight: Sight): string {
  const element = (point ? sight.topmostAt(point) : sight.focused()) ?? document.body;
  sight.refs.set('target', element);
  const tag = element.tagName.toLowerCase();
  if (tag === 'body' || tag === 'html') return tag;
  const name = element.closest('[aria-label]')?.getAttribute('aria-label');
  return sight.textOf(element).replace(/\s+/g, ' ').trim().slice(0, 100) || name || tag;
}

/** What an action has left behind. */
export interface Outcome {
  /** What the field holds now. */
  value?: string;
  /** `unknown` if the element shows neither a value nor a state, `gone` if the page no longer has it. */
  state?: 'checked' | 'unchecked' | 'selected' | 'expanded' | 'collapsed' | 'gone' | 'unknown';
  /** Why the page refuses what was entered, and other messages that it shows. */
  messages?: string[];
  /** What the user can read in the page. */
  lines?: string[];
}

export function readOutcome(ref: string, sight: Sight): Outcome {
  const MAX_LENGTH = 100;
  const MAX_MESSAGES = 10;
  const collapse = (text: string | null) => (text ?? '').replace(/\s+/g, ' ').trim();
  const shorten = (text: string) => (text.length > MAX_LENGTH ? `${text.slice(0, MAX_LENGTH)}…` : text);

  function messageOf(element: Element): string {
    const field = element as HTMLInputElement;
    if (element.matches('[role=alert]')) {
      return element.checkVisibility({ opacityProperty: true }) ? collapse(sight.textOf(element)) : '';
    }
    const label = field.labels?.[0];
    const name = label ? sight.textOf(label) : field.getAttribute('aria-label') || field.placeholder;
    return [collapse(name), field.validationMessage].filter(Boolean).join('：');
  }

  function describe(found: Element): Outcome {
    const field = ((found as HTMLLabelElement).control ?? sight.toggleShownBy(found) ?? found) as HTMLInputElement;
    const flag = (name: string) => field.getAttribute(name) ?? found.getAttribute(name);
    // Where a page draws its own switch, the state of the real field may lag behind.
    const pressed = flag('aria-checked') ?? flag('aria-pressed');
    if (pressed !== null) return { state: pressed === 'true' ? 'checked' : 'unchecked' };
    if (field.matches('input:is([type=checkbox], [type=radio])')) {
      return { state: field.checked ? 'checked' : 'unchecked' };
    }
    if (field.matches('select')) return { value: sight.shownBy(field) };
    if (sight.isKeyReceiver(field)) return { state: 'unknown' };
    // The user sees as many dots.
    if (field.type === 'password') return { value: '•'.repeat(field.value.length) };
    const isField = field.matches(
      'textarea, input:not([type=button], [type=submit], [type=reset], [type=image], [type=file])',
    );
    // Beside its choice, a list often has an empty field to search in.
    if (isField && (field.value || !field.matches('[role=combobox]'))) return { value: shorten(field.value) };
    if (field.isContentEditable || field.ownerDocument.designMode === 'on') {
      return { value: shorten(field.innerText.replaceAll('\ufeff', '')) };
    }
    const value = sight.shownBy(field);
    if (value !== undefined) return { value };
    const expanded = field.matches('summary')
      ? String((field.parentElement as HTMLDetailsElement).open)
      : flag('aria-expanded');
    if (expanded !== null) return { state: expanded === 'true' ? 'expanded' : 'collapsed' };
    return { state: flag('aria-selected') === 'true' ? 'selected' : 'unknown' };
  }

  const element = sight.refs.get(ref);
  const refusing = sight.findAll('[role=alert], input:user-invalid, select:user-invalid, textarea:user-invalid');
  const messages = new Set(refusing.map((each) => shorten(messageOf(each))).filter(Boolean));
  return {
    ...(element ? describe(element) : { state: 'gone' }),
    ...(messages.size > 0 && { messages: [...messages].slice(0, MAX_MESSAGES) }),
    lines: sight.lines(),
  };
}

/**
 * Returns the text of the field that has the focus, or null if typing would go nowhere that the user can see. The field
 * gets the ref "target". `isWhole` tells that it is set as a whole, such as a date, and `isEditor` that the page may show
 * only a part of its text, or `value` is missing.
 */
export function readFocusedField(sight: Sight): { value?: string; isWhole?: boolean; isEditor?: boolean } | null {
  const WHOLE = 'input:is([type=date], [type=month], [type=week], [type=time], [type=datetime-local], [type=color])';
  const field = sight.focused();
  if (!field) return null;
  sight.refs.set('target', field);
  // A frame of another site doesn't tell what has the focus in it.
  if (field.matches('iframe, frame') && !sight.documentIn(field)) return {};
  const { isContentEditable, ownerDocument } = field as HTMLElement;
  if (isContentEditable || ownerDocument.designMode === 'on')
    return { value: (field as HTMLElement).innerText.replaceAll('\ufeff', ''), isEditor: true };
  const { inViewport, rect } = sight.placeOf(field);
  // The keys that select a whole text would select a whole table.
  const isInTable = () => sight.topmostAt(rect)?.closest('td, th, canvas, [role=gridcell]');
  if (sight.isKeyReceiver(field) && inViewport && !isInTable()) return { isEditor: true };
  const input = field as HTMLInputElement;
  const takesText = field.matches('textarea, input:not([type=checkbox], [type=radio], [type=button], [type=submit])');
  // An online table keeps a field out of view to receive keys, and shows it only while a cell is edited.
  if (!takesText || input.readOnly || !inViewport) return null;
  return { value: input.value, isWhole: field.matches(WHOLE) };
}

/**
 * Offers a text to a code editor as if it were pasted, because it would indent typed lines and close typed brackets.
 * Returns what the editor has shown before if it takes the text.
 */
export function pasteIntoCode(text: string, sight: Sight): string | null {
  const field = sight.focused();
  if (!field || !sight.isKeyReceiver(field)) return null;
  const before = sight.contentOf(field);
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
  return field.dispatchEvent(event) ? null : before;
}

/** Returns what copying would take from the field with the focus. Every editor knows that, however it keeps its text. */
export function copySelected(sight: Sight): string {
  const field = sight.focused()!;
  const clipboardData = new DataTransfer();
  const event = new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true });
  if (!field.dispatchEvent(event)) return clipboardData.getData('text/plain');
  const { value, selectionStart, selectionEnd } = field as HTMLTextAreaElement;
  if (field.matches('textarea')) return value.slice(selectionStart, selectionEnd);
  return String(field.ownerDocument.getSelection());
}

/** Whether something is still opening, closing or moving. What turns for ever doesn't count. */
export function isMoving(): boolean {
  return document.getAnimations().some(({ playState, effect }) => {
    const end = Number(effect?.getComputedTiming().endTime);
    return playState === 'running' && end < 2000;
  });
}

/**
 * Adds up how far everything around a point is scrolled. `length` tells whether more content has arrived. A frame of
 * another site and a PDF don't tell how far they are scrolled.
 */
export function readScroll(
  point: Point | undefined,
  sight: Sight,
): { at: Point; scrolled: Point; length: number; isUnknown: boolean } {
  const at = point ?? { x: innerWidth / 2, y: innerHeight / 2 };
  const scrolled = { x: 0, y: 0 };
  let length = 0;
  const target = sight.topmostAt(at);
  const isPdf = target?.ownerDocument.contentType === 'application/pdf';
  const isUnknown = isPdf || Boolean(target?.matches('iframe, frame') && !sight.documentIn(target));
  for (let part = target; part; part = sight.parentOf(part)) {
    scrolled.x += part.scrollLeft;
    scrolled.y += part.scrollTop;
    length += part.scrollHeight + part.scrollWidth;
  }
  return { at, scrolled, length, isUnknown };
}
