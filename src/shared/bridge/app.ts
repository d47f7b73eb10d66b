import type { AccessZone } from '../account.ts';

export type Result<T extends object = object> = ({ ok: true } & T) | { ok: false; error: string };

export interface AppOperations {
  getVersion(): Promise<string>;
  getAccessZone(): Promise<AccessZone>;
  setAccessZone(zone: AccessZone): Promise<Result>;
  openExternal(url: string): Promise<void>;
  quit(): Promise<void>;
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
