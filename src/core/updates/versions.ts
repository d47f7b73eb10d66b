/** Returns 1 if `a` is newer, -1 if older, 0 if equal, and undefined if either is not a valid version. */
export function compareVersion(a: string, b: string): -1 | 0 | 1 | undefined {
  const first = parseVersion(a);
  const second = parseVersion(b);
  if (!first || !second) return undefined;
  for (let index = 0; index < Math.max(first.length, second.length); index += 1) {
    const difference = Math.sign((first[index] ?? 0) - (second[index] ?? 0));
    if (difference !== 0) return difference as -1 | 1;
  }
  return 0;
}

export function isVersion(text: string): boolean {
  return parseVersion(text) !== undefined;
}

function parseVersion(text: string): number[] | undefined {
  return /^\d+(\.\d+)*$/.test(text.trim()) ? text.trim().split('.').map(Number) : undefined;
}
