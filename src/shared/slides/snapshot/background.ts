/*
 * Reduces a slide's background to the fields that matter for its type, with defaults for the
 * others, and to a signature. Two backgrounds can then be compared by that one string.
 */
import { cssColorToHex } from '../colors.ts';
import type { SlideBackground } from '../model.ts';

export interface BackgroundInfo {
  type: string;
  color: string;
  image: string;
  imageSize: string;
  gradientType: string;
  gradientColor: string[];
  gradientRotate: number;
  signature: string;
}

const EMPTY: BackgroundInfo = {
  type: '',
  color: '',
  image: '',
  imageSize: '',
  gradientType: '',
  gradientColor: [],
  gradientRotate: 0,
  signature: 'none',
};

/** Slides usually share one picture, which may be megabytes long. */
let lastHashed = { text: '', hash: '' };

function hashOf(text: string): string {
  if (text === lastHashed.text) return lastHashed.hash;
  // Two 32-bit accumulators run side by side, which makes it less likely that different texts
  // share a hash. `Math.imul` keeps the products within 32 bits, and `>>> 0` drops the sign.
  let [a, b] = [0x81_1c_9d_c5, 0x9e_37_79_b9];
  for (let at = 0; at < text.length; at += 1) {
    a = Math.imul(a ^ text.charCodeAt(at), 0x01_00_01_93);
    b = Math.imul(b ^ (b >>> 15) ^ text.charCodeAt(at), 0x85_eb_ca_6b);
  }
  lastHashed = { text, hash: `${a >>> 0}-${b >>> 0}` };
  return lastHashed.hash;
}

export function backgroundInfo(background: SlideBackground | undefined): BackgroundInfo {
  if (!background) return EMPTY;
  const { type, image = '', imageSize = 'cover' } = background;
  // A solid background without a colour falls through and gets its bare type as the signature.
  if (type === 'solid' && background.color?.trim()) {
    const color = cssColorToHex(background.color, 'FFFFFF');
    return { ...EMPTY, type, color, signature: `solid:${color}` };
  }
  if (type === 'image') {
    // Length and hash stand in for the image text, which keeps the signature short.
    return { ...EMPTY, type, image, imageSize, signature: `image:${imageSize}:${image.length}:${hashOf(image)}` };
  }
  if (type !== 'gradient') return { ...EMPTY, type, signature: type };
  const gradientType = background.gradientType === 'radial' ? 'radial' : 'linear';
  const colors = background.gradientColor?.filter((color) => color.trim()) ?? [];
  const gradientColor = colors.map((color) => cssColorToHex(color, 'FFFFFF'));
  const gradientRotate = Number.isFinite(background.gradientRotate) ? background.gradientRotate! : 0;
  const signature = `gradient:${gradientType}:${gradientColor.join(',')}:${gradientRotate}`;
  return { ...EMPTY, type, gradientType, gradientColor, gradientRotate, signature };
}
