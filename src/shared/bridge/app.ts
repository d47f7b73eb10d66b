import type { AccessZone } from '../account/account.ts';
import type { TrackingConfig } from '../desktop/tracking.ts';
import type { UpdateState } from '../desktop/updates.ts';
import { operation, push } from './define.ts';

export type Result<T extends object = object> = ({ ok: true } & T) | { ok: false; error: string };

export interface DiskStats {
  /** Size of the data directory. */
  usedBytes: number;
  /** Free space on the disk that holds the data directory. */
  freeBytes: number;
}

export const app = {
  getVersion: operation<() => Promise<string>>(),
  getAccessZone: operation<() => Promise<AccessZone>>(),
  setAccessZone: operation<(zone: AccessZone) => Promise<Result>>(),
  getDataDir: operation<() => Promise<string>>(),
  getDiskStats: operation<() => Promise<DiskStats>>(),
  /** Whether the application starts when the user signs in to the system. */
  getAutoLaunch: operation<() => Promise<boolean>>(),
  setAutoLaunch: operation<(enabled: boolean) => Promise<Result>>(),
  getTelemetryEnabled: operation<() => Promise<boolean>>(),
  setTelemetryEnabled: operation<(enabled: boolean) => Promise<void>>(),
  getTrackingConfig: operation<() => Promise<TrackingConfig>>(),
  openExternal: operation<(url: string) => Promise<void>>(),
  quit: operation<() => Promise<void>>(),
  getUpdateState: operation<() => Promise<UpdateState>>(),
  /** Resolves when the check has finished, even if it failed. */
  checkUpdate: operation<() => Promise<UpdateState>>(),
  /** Downloads the newer release's installer. */
  installUpdate: operation<() => Promise<Result>>(),
  /** Starts the installer, which quits the application. */
  applyUpdate: operation<() => Promise<Result>>(),
  dismissUpdate: operation<() => Promise<UpdateState>>(),

  updateChanged: push<UpdateState>(),
};
