/*
 * Passes a text from the page to the core's log, with its level.
 */
import { operation } from './define.ts';

export const log = {
  write: operation<(level: 'info' | 'warn' | 'error', text: string) => Promise<void>>(),
};
