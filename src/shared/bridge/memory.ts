import type { MemoryModifyResult, MemoryProfile, MemoryResetResult, MemorySettings } from '../agent/memory.ts';
import { operation } from './define.ts';

export const memory = {
  getSettings: operation<() => Promise<MemorySettings>>(),
  setSettings: operation<(enabled: boolean) => Promise<MemorySettings>>(),
  getProfile: operation<() => Promise<MemoryProfile>>(),
  /** Fails unless everything is gone for certain. */
  resetProfile: operation<() => Promise<MemoryResetResult>>(),
  /** Changes what is remembered as the user says in his own words. */
  modifyProfile: operation<(change: { instruction: string }) => Promise<MemoryModifyResult>>(),
};
