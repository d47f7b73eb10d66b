import { isStoredTurned } from '#shared/files/photo-turn';

const QUALITY = 0.95;

export function redraw(picture: ImageBitmap, type: string): Promise<Blob> {
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  canvas.getContext('2d')!.drawImage(picture, 0, 0);
  return canvas.convertToBlob({ type, quality: QUALITY });
}

/** Returns the picture in a form that office programs show as the browser does: not lying on its side. */
export async function uprightPicture(file: Blob): Promise<Blob> {
  if (!isStoredTurned(new Uint8Array(await file.arrayBuffer()))) return file;
  const picture = await createImageBitmap(file).catch(() => undefined);
  if (!picture) return file;
  try {
    return await redraw(picture, file.type);
  } finally {
    picture.close();
  }
}
