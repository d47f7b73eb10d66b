import { characterHueOf } from './avatar-style.ts';

/** The same name always gives the same colours. */
export function subagentAvatarColor(name: string): { background: string; color: string } {
  const hue = characterHueOf(name);
  return { background: `hsl(${hue} 55% 88%)`, color: `hsl(${hue} 45% 38%)` };
}

/** Takes a whole code point, so that an emoji is not cut in half. */
export function subagentInitial(name: string, fallback = '·'): string {
  const [initial = fallback] = name.trim();
  return initial;
}
