import { BUILD_FLAVOR } from '#shared/build-flavor';
import type { Platform } from '../platform.ts';
import { createLinuxPlatform } from './linux/index.ts';

export interface PlatformOptions {
  /** Puts all data into this folder, documents too. */
  dataDir?: string;
}

export function createPlatform(options: PlatformOptions = {}): Platform {
  const dataDir = options.dataDir ?? (BUILD_FLAVOR === 'debug' ? process.env.ZARN_DATA_DIR : undefined);
  return createLinuxPlatform(dataDir || undefined, process.env);
}
