import { renderAsync } from 'docx-preview';
import { DOCUMENT_ARCHIVE_LIMITS, isOoxmlArchiveLimitError, verifyOoxmlArchive } from '#shared/files/ooxml-archive';
import { displayablePicture, isForeignPicture } from '../pictures/convert-picture.ts';
import { withoutTrailingLineBreaks } from '../slides/file/trailing-bytes.ts';
import { replaceMissingSymbols, replaceMissingSymbolsInCss } from '../symbols/symbol-fonts.ts';
import { blockRequests } from './block-requests.ts';
import { normalizeDocxBuffer } from './normalize-docx.ts';

const PIXELS_PER_POINT = 96 / 72;
const PAGE_STYLE = `
  .docx-wrapper { padding: 16px 0 4px; background: none; line-height: normal; color-scheme: light; }
  .docx-wrapper > section.docx { margin-bottom: 12px; box-shadow: 0 0 0 1px var(--border); }
  /* Not a[href], because the window hides the address of a hovered link. */
  a { cursor: pointer; }
`;

/** Returns the pages, not yet attached, and the width of the widest one in pixels. */
export async function renderDocx(buffer: ArrayBuffer): Promise<{ element: HTMLElement; pageWidth: number }> {
  const file = withoutTrailingLineBreaks(buffer);
  await verifyOoxmlArchive(file, DOCUMENT_ARCHIVE_LIMITS);
  const element = document.createElement('div');
  await renderAsync(await normalizeDocxBuffer(file), element, element, {
    // Embedded HTML could run script.
    renderAltChunks: false,
    useBase64URL: true,
    // Browsers ignore font faces that are declared in a shadow root.
    ignoreFonts: true,
  });
  blockRequests(element);
  for (const style of element.querySelectorAll('style')) {
    style.textContent = replaceMissingSymbolsInCss(style.textContent);
  }
  replaceMissingSymbols(element);
  convertPictures(element);
  element.appendChild(document.createElement('style')).textContent = PAGE_STYLE;
  // Dragging a link out of the document would bypass the click rule.
  for (const link of element.querySelectorAll('a')) link.draggable = false;
  const pages = [...element.querySelectorAll<HTMLElement>('section.docx')];
  const points = pages.reduce((widest, { style }) => Math.max(widest, Number.parseFloat(style.width) || 0), 0);
  return { element, pageWidth: points * PIXELS_PER_POINT };
}

/** The text is shown meanwhile. A picture that can't be converted leaves a gap. */
function convertPictures(element: HTMLElement): void {
  for (const picture of element.querySelectorAll('img')) {
    if (!isForeignPicture(picture.src)) continue;
    picture.style.visibility = 'hidden';
    picture.addEventListener('load', () => (picture.style.visibility = ''));
    void displayablePicture(picture.src).then((url) => (picture.src = url));
  }
}

export function docxErrorText(error: unknown): string {
  return isOoxmlArchiveLimitError(error)
    ? '文档内容过大，无法预览，请用其他应用打开'
    : '无法预览该文档，文件可能已损坏或已加密';
}
