import type { MemoryModifyResult, MemoryProfile, MemoryResetResult, MemorySettings } from '../agent/memory.ts';
import { operation } from './define.ts';

export const memory = {
  getSettings: operation<() => Promise<MemorySettings>>(),
  setSettings: operation<(enabled: boolean) => Promise<MemorySettings>>(),
  getProfile: operation<() => Promise<MemoryProfile>>(),
  /** Rejects unless the whole profile was deleted. */
  resetProfile: operation<() => Promise<MemoryResetResult>>(),
  /** Edits the profile according to a natural-language instruction. */
  modifyProfile: operation<(change: { instruction: string }) => Promise<MemoryModifyResult>>(),
};
