import { strFromU8, unzipSync } from 'fflate';
import { parseXml } from './pictures.ts';

const STYLES_PART = 'word/styles.xml';

/** Lets screen readers jump from heading to heading. The renderer draws them as paragraphs with the class of their style. */
export function markHeadings(element: HTMLElement, file: ArrayBuffer): void {
  const part = unzipSync(new Uint8Array(file), { filter: ({ name }) => name === STYLES_PART })[STYLES_PART];
  if (!part) return;
  const levels = new Map<string, string>();
  for (const style of parseXml(strFromU8(part)).getElementsByTagName('w:style')) {
    const name = style.getElementsByTagName('w:name')[0]?.getAttribute('w:val') ?? '';
    const [, level] = /^heading ([1-6])$/i.exec(name) ?? [];
    if (level) levels.set(classOf(style.getAttribute('w:styleId') ?? ''), level);
  }
  for (const paragraph of element.querySelectorAll('p[class]')) {
    const level = levels.get(paragraph.classList[0] ?? '');
    if (!level) continue;
    paragraph.role = 'heading';
    paragraph.ariaLevel = level;
  }
}

/** As the renderer forms it. */
const classOf = (styleId: string) => `docx_${styleId.replace(/[ .]+/g, '-').replace(/&+/g, 'and').toLowerCase()}`;
