import { setTimeout as sleep } from 'node:timers/promises';
import type { ToolFiles } from '../tool-files.ts';

const POLL_MS = 50;
const SIGN_IN_MS = 10 * 60 * 1000;

export interface Run {
  args: string[];
  files: ToolFiles;
  consentPage: string;
}

/** Commands by their leading words. Each returns its exit code. */
export type Commands = Record<string, (run: Run) => number | Promise<number>>;

export function print(value: object | string, exitCode = 0): number {
  console.log(typeof value === 'string' ? value : JSON.stringify(value));
  return exitCode;
}

export function fail(value: object | string): number {
  console.error(typeof value === 'string' ? value : JSON.stringify(value));
  return 1;
}

/** Waits for the user's choice on the consent page. */
export async function isAllowed({ files }: Run): Promise<boolean> {
  for (const deadline = Date.now() + SIGN_IN_MS; Date.now() < deadline; await sleep(POLL_MS)) {
    const { decision, consent = decision } = files.state;
    if (!consent) continue;
    files.update({ decision: undefined });
    return consent === 'allow';
  }
  return false;
}

/** Records the outcome of a sign-in, and returns it. */
export function signIn({ files }: Run, isGranted: boolean): boolean {
  if (isGranted) files.update({ signedIn: true });
  return isGranted;
}

export function logout({ files }: Run): number {
  if (files.state.fault === 'logout-fails') return fail('logout failed: network unreachable');
  files.update({ signedIn: false });
  return print('Signed out');
}
