import type { CSSProperties } from 'react';

/** The same seed always gives the same colour. */
export function hueOf(seed: string): number {
  let hue = 0;
  for (let i = 0; i < seed.length; i++) hue = (hue * 31 + seed.charCodeAt(i)) % 360;
  return hue;
}

/** Like `hueOf`, but a character outside the basic plane counts once. */
export function characterHueOf(seed: string): number {
  let hue = 0;
  for (const character of seed) hue = (hue * 31 + character.charCodeAt(0)) % 360;
  return hue;
}

export function avatarStyleFor(seed: string, fontSize: number): CSSProperties {
  return { background: `hsl(${hueOf(seed)} 50% 52%)`, color: '#fff', fontWeight: 600, fontSize };
}
