import type { CSSProperties } from 'react';

/** Always the same colour for the same seed. */
export function avatarStyleFor(seed: string, fontSize: number): CSSProperties {
  let hue = 0;
  for (let i = 0; i < seed.length; i++) hue = (hue * 31 + seed.charCodeAt(i)) % 360;
  return { background: `hsl(${hue} 50% 52%)`, color: '#fff', fontWeight: 600, fontSize };
}
