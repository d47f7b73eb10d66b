import { delay } from '#shared/lib/async';
import { type InstallerLaunch, installerSpawnArgs, LAUNCH_ERROR_MARKER } from '../installer.ts';
import { quoteArguments } from './command-line.ts';
import type { Execution } from './native/execute.ts';
import { callInThread } from './thread/call-in-thread.ts';

/** Windows errors for a file in use. A virus scanner may briefly lock a new program. */
const IN_USE = [32, 33];
const MAX_ATTEMPTS = 5;
const RETRY_MS = 500;

/** Starts the installer detached and elevated. Waits for the elevation prompt without a timeout. */
export async function launchInstaller(
  launch: InstallerLaunch,
  execute = (execution: Execution) => callInThread('execute', execution),
): Promise<number | undefined> {
  const { path: filePath, installDir, kind } = launch;
  const parameters = quoteArguments(installerSpawnArgs(launch));
  for (let attempts = 1; ; attempts += 1) {
    const result = await execute({ file: filePath, parameters, isElevated: true });
    if (result.code === 0) return result.pid;
    if (attempts < MAX_ATTEMPTS && IN_USE.includes(result.code)) {
      await delay(RETRY_MS);
      continue;
    }
    const diagnostic = JSON.stringify({ code: result.code, attempts });
    throw new Error(`${LAUNCH_ERROR_MARKER}${diagnostic}\n${JSON.stringify({ filePath, installDir, kind })}`);
  }
}
