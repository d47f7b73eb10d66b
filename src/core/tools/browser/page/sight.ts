import type { Refs } from '#shared/browser/refs';
import type { PageTree, Point } from './page-tree.ts';

export type Sight = ReturnType<typeof createSight>;

/**
 * Adds how a user sees and reaches the elements of a page, which may draw its own fields and cover elements with others.
 * It runs in web pages, so it may use only its arguments and its own body.
 */
export function createSight(tree: PageTree, refs: Refs) {
  const { parentOf, contains, originOf, placeOf, topmostAt } = tree;
  /** Pages often draw these fields themselves, and keep the real ones transparent or without a size. */
  const DRAWN_FIELDS = 'input:is([type=checkbox], [type=radio], [type=file]), [role=combobox], [role=switch]';
  const CONTROLS =
    'a[href], button, input, select, textarea, summary, [role=button], [role^=menuitem], [role=treeitem]';

  function isTiny(element: Element): boolean {
    const { width, height } = element.getBoundingClientRect();
    return width < 2 || height < 2;
  }

  const hasRoom = ({ clientWidth, clientHeight }: Element) => Math.min(clientWidth, clientHeight) >= 10;

  /** Whether the field only receives what is typed, as in code editors. They draw its text elsewhere. */
  function isKeyReceiver(field: Element): boolean {
    if ((field as Element & { editContext?: object }).editContext) return true;
    const around = field.parentElement;
    if (!around || !field.matches('textarea')) return false;
    return !hasRoom(field) || (!hasRoom(around) && getComputedStyle(around).overflow !== 'visible');
  }

  /** What the user sees in place of a field that the page draws itself. */
  function faceOf(element: Element): Element {
    if (isKeyReceiver(element)) {
      const { x, y, width, height } = placeOf(element).rect;
      let editor = element;
      // It may also lie behind the text.
      const isSeen = contains(element, topmostAt({ x: x + width / 2, y: y + height / 2 }) ?? document.body);
      while (editor.parentElement && (!hasRoom(editor) || (editor === element && !isSeen)))
        editor = editor.parentElement;
      return editor;
    }
    if (!element.matches(DRAWN_FIELDS) || !isTiny(element)) return element;
    const label = (element as HTMLInputElement).labels?.[0];
    if (label && !label.contains(element)) return label;
    let face = element;
    for (let level = 0; level < 3 && isTiny(face); level += 1) face = face.parentElement ?? face;
    return face;
  }

  /** The tick box or radio button that a label or an element beside it shows in place of the hidden one. */
  function toggleShownBy(element: Element): HTMLInputElement | undefined {
    const isClickable = !element.matches(CONTROLS) && getComputedStyle(element).cursor === 'pointer';
    const beside = isClickable ? element.previousElementSibling : null;
    const field = element.matches('label') ? (element as HTMLLabelElement).control : beside;
    const isToggle = field?.matches('input:is([type=checkbox], [type=radio])') && !field.checkVisibility();
    return isToggle ? (field as HTMLInputElement) : undefined;
  }

  /** What has been entered into a field, or the text of any other element. */
  function contentOf(element: Element): string {
    const isField = element.matches('textarea, input:not([type=password i])') && !isKeyReceiver(element);
    return isField ? (element as HTMLInputElement).value : tree.textOf(faceOf(element));
  }

  /** What a list or slider shows, if that isn't the value of its field. */
  function shownBy(element: Element): string | undefined {
    const collapse = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim();
    if (element.matches('select')) {
      const chosen = [...(element as HTMLSelectElement).selectedOptions];
      return chosen.map((option) => collapse(option.textContent)).join('、');
    }
    if (!element.matches('[role=combobox]') || (element as HTMLInputElement).value) {
      return element.getAttribute('aria-valuetext') ?? element.getAttribute('aria-valuenow') ?? undefined;
    }
    let box: Element | null = element;
    const hasOtherFields = (around: Element) =>
      [...around.querySelectorAll('input, select, textarea, button')].some((field) => !element.contains(field));
    for (let level = 0; level < 3 && box && !collapse(box.textContent); level += 1) {
      box = box.parentElement;
      if (box && hasOtherFields(box)) return undefined;
    }
    return collapse(box && tree.textOf(box)).slice(0, 100);
  }

  /** A list's choice is often drawn over its field. A dialog in the same part of the page would be larger than that part. */
  function isPartOfSameBox(hit: Element, field: Element): boolean {
    const size = hit.getBoundingClientRect();
    let box = field.parentElement;
    for (let level = 0; level < 3 && box; level += 1, box = box.parentElement) {
      const { width, height } = box.getBoundingClientRect();
      if (contains(box, hit) && size.width <= width && size.height <= height) return true;
    }
    return false;
  }

  /** Whether a click on `hit` is one on the element. */
  function belongsTo(hit: Element, element: Element): boolean {
    if (contains(element, hit) || contains(hit, element)) return true;
    const face = faceOf(element);
    const labels = (element as HTMLInputElement).labels ?? [];
    if ((face !== element && contains(face, hit)) || [...labels].some((label) => contains(label, hit))) return true;
    return element.matches('[role=combobox]') && isPartOfSameBox(hit, element);
  }

  /** The control inside the element, such as a button on a card, that would take the click. */
  function innerControl(hit: Element, element: Element): Element | undefined {
    for (let at: Element | null = hit; at && at !== element; at = parentOf(at)) {
      if (at.matches(CONTROLS)) return contains(element, at) ? at : undefined;
    }
    return undefined;
  }

  /** Returns a point at which the element can be clicked, or what covers it. */
  function reach(element: Element): Point | { blocker: Element | null } {
    const face = faceOf(element);
    // A link that wraps has a box on each line, and the middle of all of them may lie outside the link.
    const boxes = [...face.getClientRects()].sort((a, b) => b.width * b.height - a.width * a.height);
    const box = boxes[0] ?? face.getBoundingClientRect();
    const origin = originOf(face.ownerDocument);
    // The lines of some editors are far wider than the view.
    const inView = (start: number, end: number, size: number) => [Math.max(start, 0), Math.min(end, size)] as const;
    const [left, right] = inView(origin.x + box.left, origin.x + box.right, innerWidth);
    const [top, bottom] = inView(origin.y + box.top, origin.y + box.bottom, innerHeight);
    const shares = [0.5, 0.1, 0.9];
    let blocker: Element | null = null;
    let second: Point | undefined;
    for (const down of shares) {
      for (const across of shares) {
        const point = { x: left + (right - left) * across, y: top + (bottom - top) * down };
        const hit = topmostAt(point);
        if (!hit) continue;
        if (!belongsTo(hit, element)) blocker ??= hit;
        else if (innerControl(hit, element)) second ??= point;
        else return point;
      }
    }
    return second ?? { blocker };
  }

  return {
    ...tree,
    refs,
    DRAWN_FIELDS,
    isKeyReceiver,
    contentOf,
    faceOf,
    toggleShownBy,
    shownBy,
    belongsTo,
    innerControl,
    reach,
  };
}
