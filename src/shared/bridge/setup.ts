/*
 * Lets the page request a repair and follow setup through `progress` pushes.
 */
import type { SetupProgress } from '../agent/runtime.ts';
import { operation, push } from './define.ts';

export const setup = {
  repair: operation<() => Promise<void>>(),

  progress: push<SetupProgress>(),
};
