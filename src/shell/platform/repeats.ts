const REPEAT_MS = 1000;

/** Makes a double-click, or a key that is held down on a button, open a path or an address only once. */
export function ignoringRepeats(open: (target: string) => Promise<void>): (target: string) => Promise<void> {
  let last: { target: string; at: number; opened: Promise<void> } | undefined;
  return (target) => {
    const at = performance.now();
    const isRepeat = last?.target === target && at - last.at < REPEAT_MS;
    last = { target, at, opened: isRepeat ? last!.opened : open(target) };
    return last.opened;
  };
}
