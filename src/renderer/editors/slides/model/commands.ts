import { CANVAS_WIDTH, type EditorElement } from '#shared/slides/model';
import { showToast, userSwitch } from '../../../store/index.ts';
import { DEFAULT_FONT } from '../text/layout.ts';
import { uniformContent } from '../text/rich-text.ts';
import { type CopiedElements, copiedElements, copiesFor } from './copies.ts';
import { freshId } from './ids.ts';
import type { SlideEditor } from './slide-editor.ts';

const NOTICE_MS = 8000;
const ELSEWHERE = '请在 PowerPoint/WPS 里操作，或让助手来做';

/** Shared by all editors of the page. */
let clipboard: (CopiedElements & { key: string }) | undefined;

userSwitch.register({ reset: () => void (clipboard = undefined) });

export const clipboardKey = () => clipboard?.key;

export const copySelection = (copied: Pick<SlideEditor, 'selection' | 'drawings'>) =>
  void (clipboard = { key: freshId('copy'), ...copiedElements(copied) });

export function removeSelection(editor: SlideEditor): void {
  const { selectedIds } = editor.state;
  if (selectedIds.length === 0) return;
  if (editor.selection.some(({ sourceId }) => sourceId)) {
    showToast(`文件里原有的元素在这里删除后无法保存。${ELSEWHERE}`, NOTICE_MS);
  }
  editor.select([]);
  editor.updateSlide({
    elements: editor.slide.elements.filter(({ id }) => !selectedIds.includes(id)),
    animations: editor.slide.animations?.filter(({ elId }) => !selectedIds.includes(elId)),
  });
}

function addElements(
  editor: SlideEditor,
  added: EditorElement[],
  { isTyping = false, index = editor.state.slideIndex } = {},
): void {
  editor.updateSlide({ elements: [...editor.state.slides[index]!.elements, ...added] }, index);
  if (index !== editor.state.slideIndex) return;
  editor.select(
    added.map(({ id }) => id),
    { isTyping },
  );
}

export function pasteElements(editor: SlideEditor): void {
  if (!clipboard) return;
  const copies = copiesFor(editor, clipboard);
  if (copies.length < clipboard.elements.length) {
    showToast(`只能粘贴文本框和图片，其他元素粘贴后无法保存。${ELSEWHERE}`, NOTICE_MS);
  }
  if (copies.length > 0) addElements(editor, copies);
}

export function insertTextBox(editor: SlideEditor, text = ''): void {
  const box: EditorElement = {
    id: freshId('element'),
    type: 'text',
    left: 300,
    top: Math.round((CANVAS_WIDTH * editor.getSlideEditorViewportRatio()) / 2 - 25),
    width: 400,
    height: 49,
    rotate: 0,
    content: uniformContent(text),
    defaultColor: editor.drawings.textColorOn(editor.slide),
    defaultFontName: DEFAULT_FONT,
    fontSize: 24 / editor.drawings.pointsPerUnit,
    paragraphSpace: 0,
  };
  addElements(editor, [box], { isTyping: !text });
}

export interface SlidePicture {
  src: string;
  width: number;
  height: number;
}

/** Centres the picture, shrunk to fit if necessary. */
export function insertPicture(editor: SlideEditor, picture: SlidePicture, index: number): void {
  const slideHeight = CANVAS_WIDTH * editor.getSlideEditorViewportRatio();
  const fit = Math.min(1, (0.8 * CANVAS_WIDTH) / picture.width, (0.8 * slideHeight) / picture.height);
  const [width, height] = [picture.width * fit, picture.height * fit];
  const box = { left: (CANVAS_WIDTH - width) / 2, top: (slideHeight - height) / 2, width, height, rotate: 0 };
  addElements(editor, [{ id: freshId('element'), type: 'image', src: picture.src, ...box }], { index });
}

export function moveSelection(editor: SlideEditor, x: number, y: number): void {
  editor.updateSelection((element) => ({ ...element, left: element.left + x, top: element.top + y }));
}

export function moveSlide(editor: SlideEditor, from: number, to: number): void {
  const { slides } = editor.state;
  if (from !== to && slides[to]) editor.setSlides(slides.toSpliced(from, 1).toSpliced(to, 0, slides[from]!), to);
}
