import type { EditorElement } from '#shared/slides/model';
import { parseImageDataUrl } from '#shared/slides/patch/package';
import { showToast } from '../../../store/index.ts';
import { redraw, uprightPicture } from '../../pictures/redraw.ts';
import { type SlidePicture, insertPicture } from '../model/commands.ts';
import type { SlideEditor } from '../model/slide-editor.ts';
import { ELEMENT_ID_PREFIX } from './hit.ts';

export const PICTURE_TYPES = 'image/png,image/jpeg,image/gif,image/bmp,image/webp';
const MAX_PICTURE_BYTES = 20 * 1024 * 1024;
const DRAWN_SCALE = 4;
const MAX_DRAWN_WIDTH = 1920;

/** A save can't add an SVG, so its copy is a PNG of what is on the slide, large enough for a slide show. */
export function withDrawnPicture(element: EditorElement): EditorElement {
  const image = document.getElementById(ELEMENT_ID_PREFIX + element.id)?.querySelector('img');
  if (!image?.naturalWidth) return element;
  const canvas = document.createElement('canvas');
  canvas.width = Math.min(MAX_DRAWN_WIDTH, element.width * DRAWN_SCALE);
  canvas.height = (canvas.width * image.naturalHeight) / image.naturalWidth;
  canvas.getContext('2d')!.drawImage(image, 0, 0, canvas.width, canvas.height);
  return { ...element, src: canvas.toDataURL() };
}

/** Tells the user, and returns undefined, if the file is no usable picture. */
async function readPicture(file: File): Promise<SlidePicture | undefined> {
  if (file.size > MAX_PICTURE_BYTES) return void showToast('图片不能超过 20 MB');
  const bitmap = await createImageBitmap(file).catch(() => undefined);
  const isWebp = file.type === 'image/webp';
  const stored = bitmap ? await (isWebp ? redraw(bitmap, 'image/png') : uprightPicture(file)) : file;
  const src = await new Promise<string>((resolve) => {
    const reader = new FileReader();
    reader.addEventListener('loadend', () => resolve((reader.result as string | null) ?? ''));
    reader.readAsDataURL(stored);
  });
  const picture = bitmap && parseImageDataUrl(src) ? { src, width: bitmap.width, height: bitmap.height } : undefined;
  bitmap?.close();
  if (!picture) showToast('无法读取该图片，请使用 PNG、JPEG、GIF、BMP 或 WebP 格式', 5000);
  return picture;
}

/** Reads a picture for the slide that is open now. The user may have gone to another one when `onRead` gets its index. */
export async function readPictureForSlide(
  editor: SlideEditor,
  file: File,
  onRead: (picture: SlidePicture, slideIndex: number) => void,
): Promise<void> {
  const { id } = editor.slide;
  const picture = await readPicture(file);
  const index = editor.state.slides.findIndex((slide) => slide.id === id);
  if (picture && index >= 0) onRead(picture, index);
}

export function insertPictureFile(editor: SlideEditor, file: File): Promise<void> {
  return readPictureForSlide(editor, file, (picture, index) => insertPicture(editor, picture, index));
}
