/** The renderer gives a text box no class, only these styles. */
export const DRAWN_TEXT_BOX = 'div[style*="flex-direction: column"][style*="white-space"]';
/** Room for the bullet or number that the renderer puts before a text. */
const MAX_BULLET_LENGTH = 4;

export const withoutSpace = (text: string) => text.replace(/\s+/g, '');

/** Keeps the given texts on one line. A longer text that merely mentions one of them still wraps. */
export function applyNoWrapText(slide: HTMLElement, texts: readonly string[]): void {
  const wanted = texts.map(withoutSpace).filter(Boolean);
  if (wanted.length === 0) return;
  for (const box of slide.querySelectorAll<HTMLElement>(DRAWN_TEXT_BOX)) {
    if (/^(?:vertical|sideways)/.test(box.style.writingMode)) continue;
    const text = withoutSpace(box.textContent);
    if (wanted.some((one) => text.includes(one) && text.length - one.length <= MAX_BULLET_LENGTH)) {
      box.style.whiteSpace = 'nowrap';
    }
  }
}
