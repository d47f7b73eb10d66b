export type Sight = ReturnType<typeof createSight>;

export interface Point {
  x: number;
  y: number;
}

/**
 * Finds the elements of a page as a user sees them: also in frames and shadow trees, and under whatever covers them.
 * Coordinates are those of the outermost frame. It runs in web pages, so it may use only its own body.
 */
export function createSight() {
  /** Pages often draw these fields themselves, and keep the real ones transparent or without a size. */
  const DRAWN_FIELDS = 'input:is([type=checkbox], [type=radio], [type=file]), [role=combobox], [role=switch]';
  const CONTROLS =
    'a[href], button, input, select, textarea, summary, [role=button], [role^=menuitem], [role=treeitem]';

  /** Returns null for a frame of another site. */
  const documentIn = (element: Element): Document | null =>
    element.matches('iframe, frame') ? (element as HTMLIFrameElement).contentDocument : null;

  /** The element around this one on the screen. */
  function parentOf(element: Element): Element | null {
    const around = element.assignedSlot ?? element.parentElement;
    if (around) return around;
    const root = element.getRootNode();
    return 'host' in root ? (root as ShadowRoot).host : (element.ownerDocument.defaultView?.frameElement ?? null);
  }

  function contains(outer: Element | null | undefined, inner: Element): boolean {
    for (let at: Element | null = inner; outer && at; at = parentOf(at)) if (at === outer) return true;
    return false;
  }

  function* elementsOf(root: Document | ShadowRoot): Generator<Element> {
    for (const element of root.querySelectorAll('*')) {
      yield element;
      if (element.shadowRoot) yield* elementsOf(element.shadowRoot);
      const inner = documentIn(element);
      if (inner && element.checkVisibility()) yield* elementsOf(inner);
    }
  }

  function originOf({ defaultView }: Document): Point {
    const origin = { x: 0, y: 0 };
    let frame = defaultView?.frameElement;
    while (frame) {
      const { left, top } = frame.getBoundingClientRect();
      origin.x += left + frame.clientLeft;
      origin.y += top + frame.clientTop;
      frame = frame.ownerDocument.defaultView?.frameElement;
    }
    return origin;
  }

  function placeOf(element: Element) {
    const origin = originOf(element.ownerDocument);
    const { left, top, width, height } = element.getBoundingClientRect();
    const [x, y] = [left + origin.x, top + origin.y];
    return {
      rect: { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) },
      inViewport: y < innerHeight && y + height > 0 && x < innerWidth && x + width > 0,
    };
  }

  function isTiny(element: Element): boolean {
    const { width, height } = element.getBoundingClientRect();
    return width < 2 || height < 2;
  }

  /** What the user sees in place of a field that the page draws itself. */
  function faceOf(element: Element): Element {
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

  /** The innermost element with the focus, or the frame of another site that contains it. */
  function focused(): Element | null {
    let found = document.activeElement;
    for (;;) {
      const inner: Element | null | undefined = found && (found.shadowRoot ?? documentIn(found))?.activeElement;
      if (!inner) return found;
      found = inner;
    }
  }

  function topmostAt({ x, y }: Point): Element | null {
    let found: Element | null = null;
    let origin = { x: 0, y: 0 };
    let root: Document | ShadowRoot | null = document;
    while (root) {
      const inner = root.elementFromPoint(x - origin.x, y - origin.y);
      if (!inner || inner === found) break;
      found = inner;
      const page = documentIn(found);
      if (page) origin = originOf(page);
      root = found.shadowRoot ?? page;
    }
    return found;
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

  /** Whether a control inside the element, such as a button on a card, would take the click. */
  function isOnInnerControl(hit: Element, element: Element): boolean {
    for (let at: Element | null = hit; at && at !== element; at = parentOf(at)) {
      if (at.matches(CONTROLS)) return contains(element, at);
    }
    return false;
  }

  /** Returns a point at which the element can be clicked, or what covers it. */
  function reach(element: Element): Point | { blocker: Element | null } {
    const face = faceOf(element);
    // A link that wraps has a box on each line, and the middle of all of them may lie outside the link.
    const boxes = [...face.getClientRects()].sort((a, b) => b.width * b.height - a.width * a.height);
    const { left, top, width, height } = boxes[0] ?? face.getBoundingClientRect();
    const origin = originOf(face.ownerDocument);
    const shares = [0.5, 0.1, 0.9];
    let blocker: Element | null = null;
    let second: Point | undefined;
    for (const down of shares) {
      for (const across of shares) {
        const point = { x: origin.x + left + width * across, y: origin.y + top + height * down };
        const hit = topmostAt(point);
        if (!hit) continue;
        if (!belongsTo(hit, element)) blocker ??= hit;
        else if (isOnInnerControl(hit, element)) second ??= point;
        else return point;
      }
    }
    return second ?? { blocker };
  }

  /** Looks in the page and its frames. " >>> " leads into a shadow tree or a frame. */
  function find(selector: string, page = document): Element | null {
    let found: Element | null = null;
    let root: Document | ShadowRoot | null = page;
    for (const step of selector.split(' >>> ')) {
      found = root?.querySelector(step) ?? null;
      root = found && (found.shadowRoot ?? documentIn(found));
    }
    if (found) return found;
    for (const frame of page.querySelectorAll('iframe, frame')) {
      const inner = documentIn(frame);
      const element = inner && find(selector, inner);
      if (element) return element;
    }
    return null;
  }

  /** The rendered text, with that of the frames in it. An SVG element has none, but may contain text. */
  function textOf(element: Element): string {
    const texts = [(element as HTMLElement).innerText ?? element.textContent];
    for (const frame of element.querySelectorAll('iframe, frame')) {
      const body = frame.checkVisibility() && documentIn(frame)?.body;
      if (body) texts.push(textOf(body));
    }
    return texts.join('\n');
  }

  return {
    DRAWN_FIELDS,
    documentIn,
    parentOf,
    contains,
    elements: () => elementsOf(document),
    placeOf,
    faceOf,
    toggleShownBy,
    focused,
    topmostAt,
    reach,
    find,
    textOf,
  };
}
