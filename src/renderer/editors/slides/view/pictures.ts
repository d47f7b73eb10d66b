import type { EditorElement } from '#shared/slides/model';
import { parseImageDataUrl } from '#shared/slides/patch/package';
import { showToast } from '../../../store/index.ts';
import { type SlidePicture, insertPicture } from '../model/commands.ts';
import type { SlideEditor } from '../model/slide-editor.ts';
import { ELEMENT_ID_PREFIX } from './hit.ts';

export const PICTURE_TYPES = 'image/png,image/jpeg,image/gif,image/bmp,image/webp';
const MAX_PICTURE_BYTES = 20 * 1024 * 1024;
const MAX_HEADER_BYTES = 128 * 1024;
const ORIENTATION = 0x01_12;
const UPRIGHT = 1;
const DRAWN_SCALE = 4;
const MAX_DRAWN_WIDTH = 1920;

/**
 * Phones store a portrait photo lying on its side, with a note on how to turn it. Browsers follow the note, but
 * presentation programs don't.
 */
async function isStoredTurned(file: Blob): Promise<boolean> {
  const header = await file.slice(0, MAX_HEADER_BYTES).arrayBuffer();
  const start = new TextDecoder('latin1').decode(header).indexOf('Exif\0\0') + 6;
  if (start < 6) return false;
  try {
    const notes = new DataView(header, start);
    const isLittleEndian = notes.getUint8(0) === 'I'.charCodeAt(0);
    const list = notes.getUint32(4, isLittleEndian);
    const entries = Array.from({ length: notes.getUint16(list, isLittleEndian) }, (_, index) => list + 2 + 12 * index);
    const found = entries.find((at) => notes.getUint16(at, isLittleEndian) === ORIENTATION);
    return found !== undefined && notes.getUint16(found + 8, isLittleEndian) !== UPRIGHT;
  } catch {
    // Browsers ignore damaged notes too.
    return false;
  }
}

function redraw(picture: ImageBitmap, type: string): Promise<Blob> {
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  canvas.getContext('2d')!.drawImage(picture, 0, 0);
  return canvas.convertToBlob({ type, quality: 0.95 });
}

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

/** Returns the picture in a form that all presentation programs can show. */
async function storedForm(file: File, picture: ImageBitmap): Promise<Blob> {
  if (file.type === 'image/webp') return redraw(picture, 'image/png');
  return (await isStoredTurned(file)) ? redraw(picture, 'image/jpeg') : file;
}

/** Tells the user, and returns undefined, if the file is no usable picture. */
async function readPicture(file: File): Promise<SlidePicture | undefined> {
  if (file.size > MAX_PICTURE_BYTES) return void showToast('图片不能超过 20 MB');
  const bitmap = await createImageBitmap(file).catch(() => undefined);
  const stored = bitmap ? await storedForm(file, bitmap) : file;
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
