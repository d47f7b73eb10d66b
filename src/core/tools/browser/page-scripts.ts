// The functions passed to `call` run in web pages, so each may use only its arguments and its own body.
import { type ElementRules, elementRulesSource } from '#shared/browser/element-rules';

const SNAPSHOT_MAX_ELEMENTS = 200;
const SNAPSHOT_LIMIT = 1000;

type RefWindow = Window & { __zarnRefs?: Map<string, Element> };

interface Placement {
  rect: { x: number; y: number; width: number; height: number };
  inViewport: boolean;
}

export interface ElementAtPoint extends Placement {
  ref: string;
  tag: string;
  text: string;
}

export interface SnapshotEntry extends Placement {
  ref: string;
  tag: string;
  selector: string;
  role?: string;
  name?: string;
  text?: string;
  value?: string;
  disabled?: true;
  checked?: boolean;
}

export interface BrowserSnapshot {
  url: string;
  title: string;
  generation: number;
  elements: SnapshotEntry[];
  truncated: boolean;
}

/** Script text, typed with the value that it has in the page. */
export type PageScript<T> = string & { value?: T };

/** Values are written as JSON, so none can change the script. */
function call<A extends unknown[], T>(main: (...args: A) => T, ...args: A): PageScript<T> {
  const sources = args.map((arg) => (typeof arg === 'function' ? String(arg) : (JSON.stringify(arg) ?? 'undefined')));
  return `(${String(main)})(${sources.join()})`;
}

export const buildResolveRefScript = (ref: string) => call(resolveRef, ref);
export const buildElementAtPointScript = (x: number, y: number, ref: string) =>
  call(elementAtPoint, { x, y, ref }, placementOf);
export const buildSetControlValueScript = (ref: string, value: string) => call(setControlValue, ref, value);
export const buildBrowserProbeWaitScript = (wanted: { selector?: string; text?: string }) => call(probeWait, wanted);
export const buildTextScript = (selector: string | undefined, maxChars: number) => call(readText, selector, maxChars);

export function buildBrowserSnapshotScript(max = SNAPSHOT_MAX_ELEMENTS): PageScript<BrowserSnapshot> {
  const limit = Math.floor(Math.min(Math.max(max, 1), SNAPSHOT_LIMIT));
  return `(${String(snapshotMain)})(${limit}, ${elementRulesSource()}, ${String(placementOf)})`;
}

function placementOf(element: Element): Placement {
  const { left, top, right, bottom, width, height } = element.getBoundingClientRect();
  return {
    rect: { x: Math.round(left), y: Math.round(top), width: Math.round(width), height: Math.round(height) },
    inViewport: top < innerHeight && bottom > 0 && left < innerWidth && right > 0,
  };
}

function resolveRef(ref: string): { x?: number; y?: number; tag?: string; error?: 'stale-ref' } {
  const element = (window as RefWindow).__zarnRefs?.get(ref);
  if (!element?.isConnected) return { error: 'stale-ref' };
  // With a page's smooth scrolling, the element would be measured before it has arrived.
  const scroll = (block: ScrollLogicalPosition) =>
    element.scrollIntoView({ block, inline: 'nearest', behavior: 'instant' });
  /** A link that wraps has a box on each line, and the middle of all of them may lie outside the link. */
  function centre(): { x: number; y: number } {
    const boxes = [...element!.getClientRects()].sort((a, b) => b.width * b.height - a.width * a.height);
    const box = boxes[0] ?? element!.getBoundingClientRect();
    return { x: box.left + box.width / 2, y: box.top + box.height / 2 };
  }
  try {
    scroll('nearest');
    const { x, y } = centre();
    // At the edge of the view, a fixed header may cover it.
    if (!element.contains(document.elementFromPoint(x, y))) scroll('center');
  } catch {
    // The element may be in view anyway.
  }
  const { width, height } = element.getBoundingClientRect();
  if (width < 1 && height < 1) return { error: 'stale-ref' };
  return { ...centre(), tag: element.tagName.toLowerCase() };
}

function elementAtPoint(at: { x: number; y: number; ref: string }, place: typeof placementOf): ElementAtPoint | null {
  const element = document.elementFromPoint(at.x, at.y);
  if (!element) return null;
  ((window as RefWindow).__zarnRefs ??= new Map()).set(at.ref, element);
  const text = element.textContent.replace(/\s+/g, ' ').trim().slice(0, 100);
  return { ref: at.ref, tag: element.tagName.toLowerCase(), text, ...place(element) };
}

function setControlValue(ref: string, value: string): { ok?: true; error?: 'stale-ref' | 'bad-target' } {
  const element = (window as RefWindow).__zarnRefs?.get(ref);
  if (!element?.isConnected) return { error: 'stale-ref' };
  try {
    const kind = [HTMLSelectElement, HTMLInputElement, HTMLTextAreaElement].find((each) => element instanceof each);
    const isUnknownOption =
      element instanceof HTMLSelectElement && ![...element.options].some((option) => option.value === value);
    if (!kind || isUnknownOption) return { error: 'bad-target' };
    const field = element as HTMLInputElement;
    const isToggle = ['checkbox', 'radio'].includes(field.type);
    if (isToggle && field.checked !== (value === 'true')) {
      // Many pages, such as those built with React, notice only a click. It also causes the two events below.
      field.click();
      if (field.checked === (value === 'true')) return { ok: true };
    }
    // The class's setter bypasses a framework's wrapper on the instance, which would hide the change from the page.
    Reflect.set(kind.prototype, isToggle ? 'checked' : 'value', isToggle ? value === 'true' : value, element);
    for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, { bubbles: true }));
    return { ok: true };
  } catch {
    return { error: 'bad-target' };
  }
}

function probeWait({ selector, text }: { selector?: string; text?: string }): boolean {
  if (selector && document.querySelector(selector)) return true;
  return Boolean(text && document.body?.innerText.includes(text));
}

function readText(selector: string | undefined, maxChars: number): { text: string; truncated: boolean } | null {
  const target = selector ? document.querySelector<HTMLElement>(selector) : document.body;
  if (!target) return null;
  // An SVG element has no rendered text.
  const text = target.innerText ?? target.textContent;
  return { text: text.slice(0, maxChars), truncated: text.length > maxChars };
}

function snapshotMain(limit: number, rules: ElementRules, place: typeof placementOf): BrowserSnapshot {
  const LISTED =
    'a[href], button, input, select, textarea, summary, label, h1, h2, h3, h4, [role], [onclick], [contenteditable], [tabindex]';
  const NATIVE_CONTROLS = 'input, select, textarea, button';
  // Only these stand for their content. A container such as a landmark must not hide the controls inside it.
  const LEAVES = `button, a[href], summary, [role=button], [role=link], [role=tab], [role=option], [role^=menuitem],
    [role=checkbox], [role=radio], [role=switch]`;
  const refs = ((window as RefWindow).__zarnRefs = new Map<string, Element>());
  const leaves = new Set<Element>();
  const hidden = new Map<Element, boolean>();

  function isHidden(element: Element | null): boolean {
    if (!element) return false;
    if (!hidden.has(element)) {
      const { display, visibility } = getComputedStyle(element);
      const isOff = display === 'none' || visibility === 'hidden' || element.getAttribute('aria-hidden') === 'true';
      hidden.set(element, isOff || isHidden(element.parentElement));
    }
    return hidden.get(element)!;
  }

  function isVisible(element: Element): boolean {
    // The content of a closed <details> has a size, but fails this check.
    if (!element.checkVisibility()) return false;
    const { width, height } = element.getBoundingClientRect();
    return width >= 1 && height >= 1 && getComputedStyle(element).opacity !== '0' && !isHidden(element);
  }

  const isInLeaf = ({ parentElement: parent }: Element): boolean =>
    !!parent && (leaves.has(parent) || isInLeaf(parent));

  function describe(element: Element, ref: string): SnapshotEntry {
    const tag = rules.tagOf(element);
    const field = element as HTMLInputElement;
    const value = element.matches('input, textarea, select') && !rules.isPassword(element) ? field.value : '';
    const text = element.matches('input, textarea') ? value : rules.collapse(element.textContent).slice(0, 100);
    return {
      ref,
      tag,
      ...place(element),
      selector: rules.buildStableSelectorForGuest(element),
      role: rules.roleOf(element),
      name: rules.accessibleNameOf(element, text),
      text: (tag !== 'input' && text) || undefined,
      value: value || undefined,
      disabled: (element as { disabled?: unknown }).disabled === true || undefined,
      checked: tag === 'input' && ['checkbox', 'radio'].includes(field.type) ? field.checked : undefined,
    };
  }

  const snapshot: BrowserSnapshot = {
    url: location.href,
    title: document.title,
    generation: 0,
    elements: [],
    truncated: false,
  };
  for (const element of document.querySelectorAll(LISTED)) {
    if (!isVisible(element) || (!element.matches(NATIVE_CONTROLS) && isInLeaf(element))) continue;
    if (refs.size === limit) return { ...snapshot, truncated: true };
    const ref = `e${refs.size + 1}`;
    refs.set(ref, element);
    if (element.matches(LEAVES)) leaves.add(element);
    snapshot.elements.push(describe(element, ref));
  }
  return snapshot;
}
