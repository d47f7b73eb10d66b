export type PickerMarks = ReturnType<typeof createPickerMarks>;

/** Frames and labels the element under the pointer. It runs in web pages, so it may use only its own body. */
export function createPickerMarks() {
  const COMMON = 'all:initial;position:fixed;z-index:2147483647;pointer-events:none;box-sizing:border-box;';
  const LOOKS = {
    overlay: 'border:2px solid #2563eb;background:rgba(37,99,235,.12);box-shadow:0 0 0 9999px rgba(0,0,0,.18)',
    popover:
      'max-width:320px;padding:0 6px;border-radius:4px;background:#111827;color:#fff;font:12px/20px sans-serif;' +
      'overflow:hidden;white-space:nowrap;text-overflow:ellipsis',
  };
  const marks = new Map<Document, HTMLElement[]>();
  const all = () => [...marks.values()].flat();

  function marksOf(owner: Document): HTMLElement[] {
    const own =
      marks.get(owner) ??
      Object.entries(LOOKS).map(([name, look]) => {
        const mark = owner.createElement('div');
        mark.dataset.zarnPicker = name;
        mark.style.cssText = COMMON + look;
        return owner.documentElement.appendChild(mark);
      });
    marks.set(owner, own);
    return own;
  }

  function show(mark: HTMLElement, box: Record<string, number>): void {
    mark.style.display = 'block';
    for (const [name, pixels] of Object.entries(box)) mark.style.setProperty(name, `${pixels}px`);
  }

  function frame(element: Element | undefined): void {
    for (const mark of all()) mark.style.display = 'none';
    const box = element?.getBoundingClientRect();
    if (!element || !box || box.width < 1 || box.height < 1) return;
    const { innerWidth, innerHeight } = element.ownerDocument.defaultView!;
    const [overlay, popover] = marksOf(element.ownerDocument) as [HTMLElement, HTMLElement];
    const [left, top] = [Math.max(box.left, 0), Math.max(box.top, 0)];
    const [right, bottom] = [Math.min(box.right, innerWidth), Math.min(box.bottom, innerHeight)];
    show(overlay, { left, top, width: right - left, height: bottom - top });

    const text = element.textContent.replace(/\s+/g, ' ').trim().slice(0, 40);
    const label = element.getAttribute('aria-label') || text || element.getAttribute('alt');
    const size = `${Math.round(box.width)}×${Math.round(box.height)}`;
    popover.textContent = [element.tagName.toLowerCase(), label, size].filter(Boolean).join(' · ');
    show(popover, {
      left: Math.max(4, Math.min(box.left, innerWidth - 8)),
      top: Math.max(4, Math.min(box.top > 28 ? box.top - 24 : box.bottom + 6, innerHeight - 24)),
    });
  }

  return { frame, remove: () => all().forEach((mark) => mark.remove()) };
}
