import type { HeldFile } from '#shared/bridge/contract';
import { HELD_FILES } from '../page-origin.ts';

const held = new Map<number, File>();
let lastNumber = 0;

/** Replaces `File` arguments with handles that the shell can resolve until the call settles. */
export async function callHoldingFiles<T>(args: unknown[], call: (args: unknown[]) => Promise<T>): Promise<T> {
  const numbers: number[] = [];
  const sent = args.map((arg) => {
    if (!(arg instanceof File)) return arg;
    held.set((lastNumber += 1), arg);
    numbers.push(lastNumber);
    return { heldFile: lastNumber } satisfies HeldFile;
  });
  try {
    return await call(sent);
  } finally {
    for (const number of numbers) held.delete(number);
  }
}

/** The shell can only read the files through a page global. */
export function exposeHeldFiles(): void {
  Object.defineProperty(window, HELD_FILES, { value: held });
}
