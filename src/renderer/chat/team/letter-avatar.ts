/** The same name always gives the same colours. */
export function subagentAvatarColor(name: string): { background: string; color: string } {
  let hue = 0;
  for (const character of name) hue = (hue * 31 + character.charCodeAt(0)) % 360;
  return { background: `hsl(${hue} 55% 88%)`, color: `hsl(${hue} 45% 38%)` };
}

/** Takes a whole code point, so that an emoji is not cut in half. */
export function subagentInitial(name: string, fallback = '·'): string {
  const [initial = fallback] = name.trim();
  return initial;
}
