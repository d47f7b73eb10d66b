import type { AccessZone } from '../account/account.ts';
import type { UpdateState } from '../desktop/updates.ts';

export type Result<T extends object = object> = ({ ok: true } & T) | { ok: false; error: string };

export interface DiskStats {
  /** What the data directory takes. */
  usedBytes: number;
  /** What is left on its disk. */
  freeBytes: number;
}

export interface AppOperations {
  getVersion(): Promise<string>;
  getAccessZone(): Promise<AccessZone>;
  setAccessZone(zone: AccessZone): Promise<Result>;
  getDataDir(): Promise<string>;
  getDiskStats(): Promise<DiskStats>;
  /** Whether the application starts when the user signs in to the system. */
  getAutoLaunch(): Promise<boolean>;
  setAutoLaunch(enabled: boolean): Promise<Result>;
  getTelemetryEnabled(): Promise<boolean>;
  setTelemetryEnabled(enabled: boolean): Promise<void>;
  openExternal(url: string): Promise<void>;
  quit(): Promise<void>;
  getUpdateState(): Promise<UpdateState>;
  /** Answers when the check has ended, whatever its outcome. */
  checkUpdate(): Promise<UpdateState>;
  /** Downloads the newer release's installer. */
  installUpdate(): Promise<Result>;
  /** Starts the installer, which ends the application. */
  applyUpdate(): Promise<Result>;
  dismissUpdate(): Promise<UpdateState>;
}

export interface AppPushes {
  updateChanged: UpdateState;
}

export interface LogOperations {
  write(level: 'info' | 'warn' | 'error', text: string): Promise<void>;
}

export interface WindowOperations {
  /** Whether the interface draws its own title bar: false where the system keeps its own. */
  isFrameless(): Promise<boolean>;
  isMaximized(): Promise<boolean>;
  toggleMaximize(maximize?: boolean): Promise<boolean>;
  minimize(): Promise<void>;
  close(): Promise<void>;
}

export interface WindowPushes {
  maximizeChanged: boolean;
}
