import { parseImageDataUrl } from '#shared/slides/patch/package';
import { showToast } from '../../../store/index.ts';
import { insertPicture } from '../model/commands.ts';
import type { SlideEditor } from '../model/slide-editor.ts';

export const PICTURE_TYPES = 'image/png,image/jpeg,image/gif,image/bmp,image/webp';
const MAX_PICTURE_BYTES = 20 * 1024 * 1024;

/** Tells the user, and returns undefined, if the file is no usable picture. */
export async function readPicture(file: File): Promise<{ src: string; width: number; height: number } | undefined> {
  if (file.size > MAX_PICTURE_BYTES) return void showToast('图片不能超过 20 MB');
  const bitmap = await createImageBitmap(file).catch(() => undefined);
  const src = await new Promise<string>((resolve) => {
    const reader = new FileReader();
    reader.addEventListener('loadend', () => resolve((reader.result as string | null) ?? ''));
    reader.readAsDataURL(file);
  });
  const picture = bitmap && parseImageDataUrl(src) ? { src, width: bitmap.width, height: bitmap.height } : undefined;
  bitmap?.close();
  if (!picture) showToast('无法读取该图片，请使用 PNG、JPEG、GIF、BMP 或 WebP 格式');
  return picture;
}

export async function insertPictureFile(editor: SlideEditor, file: File): Promise<void> {
  const picture = await readPicture(file);
  if (picture) insertPicture(editor, picture);
}
