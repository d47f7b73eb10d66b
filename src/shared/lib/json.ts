/** Returns undefined for text that is not JSON. Some editors put a byte-order mark before it. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text.startsWith('\uFEFF') ? text.slice(1) : text);
  } catch {
    return undefined;
  }
}

/** Copies a parsed value without its deepest levels. `JSON.parse` accepts nesting that `JSON.stringify` throws on. */
export function limitDepth(value: unknown, levels = 32): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (levels === 0) return '[max-depth]';
  if (Array.isArray(value)) return value.map((item) => limitDepth(item, levels - 1));
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, limitDepth(item, levels - 1)]));
}

const MAX_DEPTH = 200;

/** `JSON.parse` accepts any depth, but serialising or walking a very deep value overflows the stack. */
export function isTooDeep(value: unknown, depth = 0): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return depth >= MAX_DEPTH || Object.values(value).some((member) => isTooDeep(member, depth + 1));
}

/** Returns the value itself, or a copy without its deepest levels if it is too deep. */
export function withinDepth(value: unknown): unknown {
  return isTooDeep(value) ? limitDepth(value, MAX_DEPTH) : value;
}
