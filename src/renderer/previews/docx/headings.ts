/** Returns the levels of the headings by the classes that the renderer gives to their styles. */
export function readHeadingLevels(styles: Document): Map<string, string> {
  const levels = new Map<string, string>();
  for (const style of styles.getElementsByTagName('w:style')) {
    const name = style.getElementsByTagName('w:name')[0]?.getAttribute('w:val') ?? '';
    const [, level] = /^heading ([1-6])$/i.exec(name) ?? [];
    if (level) levels.set(classOf(style.getAttribute('w:styleId') ?? ''), level);
  }
  return levels;
}

/** Lets screen readers jump from heading to heading, which the renderer draws as paragraphs. */
export function markHeadings(element: HTMLElement, levels: Map<string, string>): void {
  for (const paragraph of element.querySelectorAll('p[class]')) {
    const level = levels.get(paragraph.classList[0] ?? '');
    if (!level) continue;
    paragraph.role = 'heading';
    paragraph.ariaLevel = level;
  }
}

/** As the renderer forms it. */
const classOf = (styleId: string) => `docx_${styleId.replace(/[ .]+/g, '-').replace(/&+/g, 'and').toLowerCase()}`;
