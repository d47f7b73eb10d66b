/*
 * Picks the office tools by operating system; everything other than Windows gets the Linux ones.
 */
import { createLinuxOfficeTools } from './linux/office.ts';
import type { OfficeTools } from './office.ts';
import { createWindowsOfficeTools } from './windows/office.ts';

export function createOfficeTools(): OfficeTools {
  return process.platform === 'win32' ? createWindowsOfficeTools(process.env) : createLinuxOfficeTools(process.env);
}
