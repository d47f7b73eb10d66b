// `pickerMain` runs in web pages, so it may use only its arguments and its own body.
import { type Fields, fieldsOf, isFields } from '../lib/fields.ts';
import { elementRulesSource } from './element-rules.ts';
import { pickerCollectElement } from './picker-collect.ts';
import { type PickerMarks, createPickerMarks } from './picker-marks.ts';
import { createRefs } from './refs.ts';

type PickerResult = { status: 'selected'; element: Fields } | { status: 'cancelled' };
type PickerWindow = Window & { __zarnPicker?: { cancel(): void } };

export const CANCEL_PICKER_SCRIPT = 'window.__zarnPicker?.cancel()';

export function isPickerResult(value: unknown): value is PickerResult {
  const { status, element } = fieldsOf(value);
  return status === 'cancelled' || (status === 'selected' && isFields(element));
}

/** The script's value is a promise of the `PickerResult`. */
export function buildWebElementPickerScript(): string {
  const collect = `(element) => (${String(pickerCollectElement)})(element, ${elementRulesSource()}, (${String(createRefs)})())`;
  return `(${String(pickerMain)})((${String(createPickerMarks)})(), ${collect})`;
}

function pickerMain(marks: PickerMarks, collect: (element: Element) => Fields): Promise<PickerResult> {
  /** What comes before and after a click. Many pages act on it, and the browser moves the focus. */
  const PRESSES = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'auxclick', 'contextmenu'];
  const host = window as PickerWindow;
  host.__zarnPicker?.cancel();
  return new Promise((resolve) => {
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    const observer = new MutationObserver(() => attach(document));
    const attached = new Set<Document>();
    const undo: (() => void)[] = [];
    let current: Element | undefined;

    function settle(result: PickerResult): void {
      listening.abort();
      observer.disconnect();
      for (const restore of undo) restore();
      marks.remove();
      delete host.__zarnPicker;
      resolve(result);
    }

    const cancel = () => settle({ status: 'cancelled' });

    function setStyle({ style }: HTMLElement, name: string, value: string): void {
      const before = style.getPropertyValue(name);
      if (before === value) return;
      style.setProperty(name, value);
      undo.push(() => style.setProperty(name, before));
    }

    function suppress(event: Event): void {
      event.preventDefault();
      event.stopImmediatePropagation();
    }

    function targetOf(event: Event): Element | undefined {
      const target = (event.composedPath()[0] ?? event.target) as Element | null;
      // An element of a frame is no instance of this window's classes.
      const isEligible =
        target?.nodeType === 1 && !target.matches(':root, body') && !target.closest('[data-zarn-picker]');
      return isEligible ? target : undefined;
    }

    function onClick(event: Event): void {
      suppress(event);
      const element = targetOf(event) ?? current;
      try {
        settle(element ? { status: 'selected', element: collect(element) } : { status: 'cancelled' });
      } catch {
        cancel();
      }
    }

    function onKey(event: KeyboardEvent): void {
      if (event.key !== 'Escape') return;
      suppress(event);
      cancel();
    }

    const reattach = () => attach(document);

    function attach(each: Document | null): void {
      if (!each?.documentElement) return;
      if (!attached.has(each)) {
        attached.add(each);
        setStyle(each.documentElement, 'cursor', 'crosshair');
        each.addEventListener('mousemove', (event) => marks.frame((current = targetOf(event))), options);
        for (const type of PRESSES) each.addEventListener(type, suppress, options);
        each.addEventListener('click', onClick, options);
        each.addEventListener('keydown', onKey, options);
        observer.observe(each, { childList: true, subtree: true });
      }
      for (const frame of each.querySelectorAll<HTMLIFrameElement>('iframe, frame')) {
        // Adding the same listener again has no effect.
        frame.addEventListener('load', reattach, options);
        // A click in a frame of another site can't be caught there.
        if (!frame.contentDocument) setStyle(frame, 'pointer-events', 'none');
        attach(frame.contentDocument);
      }
    }

    host.__zarnPicker = { cancel };
    attach(document);
  });
}
