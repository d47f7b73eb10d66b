/*
 * Builds the platform for the current system and passes its three opening functions through
 * `ignoringRepeats`. A data folder from the options takes precedence over the debug setting and is
 * made absolute first.
 */
import { resolve } from 'node:path';
import { debugSetting } from '#shared/lib/build-flavor';
import type { Platform } from '../platform.ts';
import { createLinuxPlatform } from './linux/index.ts';
import { ignoringRepeats } from './repeats.ts';
import { createWindowsPlatform } from './windows/index.ts';

export interface PlatformOptions {
  /** Holds all data, including documents and keys, instead of the user's standard folders. */
  dataDir?: string;
}

export function createPlatform(options: PlatformOptions = {}): Platform {
  const given = options.dataDir ?? debugSetting('DATA_DIR');
  const root = given ? resolve(given) : undefined;
  const platform =
    process.platform === 'win32' ? createWindowsPlatform(root, process.env) : createLinuxPlatform(root, process.env);
  // The spread has to come first, or the plain functions would replace the wrapped ones.
  return {
    ...platform,
    openPath: ignoringRepeats(platform.openPath),
    showInFolder: ignoringRepeats(platform.showInFolder),
    openExternal: ignoringRepeats(platform.openExternal),
  };
}
