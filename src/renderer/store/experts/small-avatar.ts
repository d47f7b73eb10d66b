/** Up to this length, an image is kept as it is. */
const SMALL_LENGTH = 8000;
/** The largest avatar is shown at 56 px, on screens of up to twice the density. */
const SHORT_SIDE = 112;

/**
 * Reduces an image to the size at which avatars are shown. Avatars are stored with every record of their expert, and a
 * few full-size pictures would fill the page's storage, so that nothing else could be saved.
 */
export async function smallAvatar(dataUrl: string): Promise<string> {
  if (dataUrl.length <= SMALL_LENGTH) return dataUrl;
  const image = new Image();
  image.src = dataUrl;
  await image.decode();
  // An SVG file may have no size of its own.
  const [width, height] = [image.naturalWidth || SHORT_SIDE, image.naturalHeight || SHORT_SIDE];
  const scale = Math.min(1, SHORT_SIDE / Math.min(width, height));
  const canvas = document.createElement('canvas');
  canvas.width = Math.round(width * scale);
  canvas.height = Math.round(height * scale);
  canvas.getContext('2d')!.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/webp');
}
