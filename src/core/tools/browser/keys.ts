export interface KeyMapping {
  key: string;
  code: string;
  windowsVirtualKeyCode: number;
  modifiers?: number;
}

const NAMED_KEYS: [code: string, virtualKey: number, alias?: string][] = [
  ['Enter', 13, 'return'],
  ['Tab', 9],
  ['Escape', 27, 'esc'],
  ['Backspace', 8],
  ['Delete', 46, 'del'],
  ['Space', 32],
  ['ArrowUp', 38, 'up'],
  ['ArrowDown', 40, 'down'],
  ['ArrowLeft', 37, 'left'],
  ['ArrowRight', 39, 'right'],
  ['Home', 36],
  ['End', 35],
  ['PageUp', 33],
  ['PageDown', 34],
];

const MODIFIERS: [pattern: RegExp, bit: number][] = [
  [/^ctrl[-+]/i, 2],
  [/(?:^|[-+])shift[-+]/i, 8],
  [/(?:^|[-+])alt[-+]/i, 1],
];

/** Turns a name such as "Enter" or "ctrl+shift+tab" into the fields of a key event. */
export function mapKeyPress(name: string): KeyMapping | undefined {
  const mapping = mapBase(name.split(/[-+]/).findLast(Boolean)?.trim() ?? '');
  const modifiers = MODIFIERS.reduce((sum, [pattern, bit]) => sum + (pattern.test(name) ? bit : 0), 0);
  if (!mapping || !modifiers) return mapping;
  const hasShift = (modifiers & 8) !== 0 && mapping.key.length === 1;
  return { ...mapping, ...(hasShift && { key: mapping.key.toUpperCase() }), modifiers };
}

function mapBase(base: string): KeyMapping | undefined {
  if (/^[a-z\d]$/i.test(base)) {
    const name = base.toUpperCase();
    return { key: base, code: (/\d/.test(base) ? 'Digit' : 'Key') + name, windowsVirtualKeyCode: name.charCodeAt(0) };
  }
  const named = NAMED_KEYS.find(([code, , alias]) => [code.toLowerCase(), alias].includes(base.toLowerCase()));
  return named && { key: named[0] === 'Space' ? ' ' : named[0], code: named[0], windowsVirtualKeyCode: named[1] };
}
