/*
 * Makes an installer executable and starts it as a process that can outlive this one.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmod } from 'node:fs/promises';
import { type InstallerLaunch, installerSpawnArgs } from '../installer.ts';

/** Runs the installer detached and without elevation. */
export async function launchInstaller(launch: InstallerLaunch): Promise<number | undefined> {
  await chmod(launch.path, 0o700);
  const installer = spawn(launch.path, installerSpawnArgs(launch), { detached: true, stdio: 'ignore' });
  // `once` rejects if `error` comes first, so a failed start reaches the caller.
  await once(installer, 'spawn');
  installer.unref();
  return installer.pid;
}
