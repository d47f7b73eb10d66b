// These functions run in web pages, so each may use only its arguments and its own body.
import type { Point } from './page-tree.ts';
import type { Sight } from './sight.ts';

type RefWindow = Window & { __zarnRefs?: Map<string, Element> };

/** `by` is missing if the element is out of reach for another reason. */
export type ResolvedRef = (Point & { tag: string }) | { error: 'stale-ref' } | { error: 'covered'; by?: string };

export function resolveRef(ref: string, sight: Sight): ResolvedRef {
  const element = (window as RefWindow).__zarnRefs?.get(ref);
  if (!element?.isConnected) return { error: 'stale-ref' };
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
    if ('x' in found) return { ...found, tag: element.tagName.toLowerCase() };
  }
  let blocker = found.blocker;
  const textOf = (each: Element | null) => each?.textContent.replace(/\s+/g, ' ').trim().slice(0, 40);
  const name = blocker?.closest('[aria-label]')?.getAttribute('aria-label');
  while (blocker?.parentElement && !textOf(blocker) && blocker.parentElement !== document.body)
    blocker = blocker.parentElement;
  return { error: 'covered', by: name ?? (textOf(blocker) || blocker?.tagName.toLowerCase()) };
}

export type SetResult = { ok: true } | { error: 'stale-ref' } | { error: 'bad-target'; reason?: string };

/** Sets a list by the value or else by the text of an option, and any other field by its value. */
export function setControlValue(ref: string, value: string): SetResult {
  const FORMATS: Record<string, string> = {
    date: '2026-01-31',
    month: '2026-01',
    week: '2026-W05',
    time: '09:30',
    'datetime-local': '2026-01-31T09:30',
    color: '#1677ff',
  };
  const element = (window as RefWindow).__zarnRefs?.get(ref);
  if (!element?.isConnected) return { error: 'stale-ref' };
  try {
    // A frame has classes of its own.
    const view = element.ownerDocument.defaultView as Window & typeof globalThis;
    const kind = [view.HTMLSelectElement, view.HTMLInputElement, view.HTMLTextAreaElement].find(
      (each) => element instanceof each,
    );
    if (!kind) return { error: 'bad-target' };
    if (element.matches(':disabled')) return { error: 'bad-target', reason: '已禁用' };
    const field = element as HTMLInputElement;
    let wanted = value;
    if (element.matches('select')) {
      const options = [...(element as HTMLSelectElement).options];
      const textOf = (option: HTMLOptionElement) => option.text.trim();
      const option =
        options.find((each) => each.value === value) ?? options.find((each) => textOf(each) === value.trim());
      const choices = options.map(textOf).join('、').slice(0, 1000);
      if (!option) return { error: 'bad-target', reason: `没有这个选项，可选：${choices}` };
      wanted = option.value;
    }
    const isToggle = ['checkbox', 'radio'].includes(field.type);
    if (isToggle && field.checked !== (value === 'true')) {
      // Many pages, such as those built with React, notice only a click. It also causes the two events below.
      field.click();
      if (field.checked === (value === 'true')) return { ok: true };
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
    Reflect.set(kind.prototype, isToggle ? 'checked' : 'value', isToggle ? value === 'true' : wanted, element);
    for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, { bubbles: true }));
    return { ok: true };
  } catch {
    return { error: 'bad-target' };
  }
}

export type Target =
  | { error: 'stale-ref' }
  | { kind: 'toggle'; checked: boolean }
  /** A field that is set as a whole, such as a date. */
  | { kind: 'value' }
  /** A field that takes no text now. */
  | { kind: 'locked'; reason: string }
  | { kind: 'text' }
  /** Anything that may turn into a field when it is clicked, such as a cell. */
  | { kind: 'other' };

export function inspectTarget(ref: string, sight: Sight): Target {
  const element = (window as RefWindow).__zarnRefs?.get(ref);
  if (!element?.isConnected) return { error: 'stale-ref' };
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
  if (field.matches('input[type=file]')) return { kind: 'locked', reason: '文件只能由用户选择' };
  if (field.matches('a[href], button, summary, input:is([type=button], [type=submit], [type=reset], [type=image])')) {
    return { kind: 'locked', reason: '这里不能输入文字' };
  }
  if (field.matches('input, textarea')) {
    return field.readOnly ? { kind: 'locked', reason: '只读，先 click 再从打开的面板里选择' } : { kind: 'text' };
  }
  return (element as HTMLElement).isContentEditable ? { kind: 'text' } : { kind: 'other' };
}

/**
 * Returns the text of the field that has the focus, or null if typing would go nowhere that the user can see. A field
 * that is set as a whole, such as a date, gets a ref.
 */
export function readFocusedField(sight: Sight): { value: string; ref?: string } | null {
  const WHOLE = 'input:is([type=date], [type=month], [type=week], [type=time], [type=datetime-local], [type=color])';
  const field = sight.focused();
  if (!field) return null;
  // A frame of another site doesn't tell what has the focus in it.
  if (field.matches('iframe, frame') && !sight.documentIn(field)) return { value: '' };
  const { isContentEditable, ownerDocument } = field as HTMLElement;
  if (isContentEditable || ownerDocument.designMode === 'on')
    return { value: (field as HTMLElement).innerText.replaceAll('\ufeff', '') };
  const input = field as HTMLInputElement;
  const takesText = field.matches('textarea, input:not([type=checkbox], [type=radio], [type=button], [type=submit])');
  // An online table keeps a field out of view to receive keys, and shows it only while a cell is edited.
  if (!takesText || input.readOnly || !sight.placeOf(field).inViewport) return null;
  if (field.matches(WHOLE)) {
    const page = window as RefWindow;
    (page.__zarnRefs ??= new Map()).set('focused', field);
    return { value: input.value, ref: 'focused' };
  }
  return { value: input.type === 'password' ? '' : input.value };
}

/**
 * Offers a text to a code editor as if it were pasted, because it would indent typed lines and close typed brackets.
 * Such an editor receives its text in a field that is too small to show any.
 */
export function pasteIntoCode(text: string, sight: Sight): boolean {
  const field = sight.focused();
  if (!field?.matches('textarea') || field.clientWidth > 10) return false;
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  return !field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
}

/** Whether something is still opening, closing or moving. What turns for ever doesn't count. */
export function isMoving(): boolean {
  return document.getAnimations().some(({ playState, effect }) => {
    const end = Number(effect?.getComputedTiming().endTime);
    return playState === 'running' && end < 2000;
  });
}

/** Adds up how far everything around a point is scrolled. */
export function readScroll(point: Point | undefined, sight: Sight): { at: Point; scrolled: Point } {
  const at = point ?? { x: innerWidth / 2, y: innerHeight / 2 };
  const scrolled = { x: 0, y: 0 };
  for (let part = sight.topmostAt(at); part; part = sight.parentOf(part)) {
    scrolled.x += part.scrollLeft;
    scrolled.y += part.scrollTop;
  }
  return { at, scrolled };
}
