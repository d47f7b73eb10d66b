import { readlinkSync, rmSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';

/**
 * A killed browser leaves a lock with the computer's name and its process id. If the computer has been renamed since,
 * the browser takes the profile for one in use elsewhere and doesn't start. Call before it starts.
 */
export function dropForeignProfileLock(profileDir: string): void {
  const lock = join(profileDir, 'SingletonLock');
  try {
    const owner = readlinkSync(lock).replace(/-\d+$/, '');
    if (owner !== hostname()) rmSync(lock);
  } catch {
    // There is no lock, or no such file on this platform.
  }
}
