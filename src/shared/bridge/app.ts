import type { AccessZone } from '../account/account.ts';
import type { UpdateState } from '../desktop/updates.ts';
import { operation, push } from './define.ts';

export type Result<T extends object = object> = ({ ok: true } & T) | { ok: false; error: string };

export interface DiskStats {
  /** What the data directory takes. */
  usedBytes: number;
  /** What is left on its disk. */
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
  openExternal: operation<(url: string) => Promise<void>>(),
  quit: operation<() => Promise<void>>(),
  getUpdateState: operation<() => Promise<UpdateState>>(),
  /** Answers when the check has ended, whatever its outcome. */
  checkUpdate: operation<() => Promise<UpdateState>>(),
  /** Downloads the newer release's installer. */
  installUpdate: operation<() => Promise<Result>>(),
  /** Starts the installer, which ends the application. */
  applyUpdate: operation<() => Promise<Result>>(),
  dismissUpdate: operation<() => Promise<UpdateState>>(),

  updateChanged: push<UpdateState>(),
};
