import { hostname, release, version } from 'node:os';

export interface DeviceInfo {
  readonly hostname: string;
  /** The name the user chose for this computer, or the host name. */
  readonly deviceName: string;
  readonly sandboxSystem: string;
  /** Identifies the computer, plus the account while one is signed in. */
  readonly deviceId: string;
}

let machineId: string | undefined;
let activeUid: string | null = null;
let activeDeviceName: string | null = null;
let cached: DeviceInfo | undefined;

/** The result of `readMachineId` is cached after the first successful call. */
export async function getDeviceInfo(readMachineId: () => Promise<string>): Promise<DeviceInfo> {
  if (cached) return cached;
  machineId ??= await readMachineId();
  const host = hostname();
  cached = {
    hostname: host,
    deviceName: activeDeviceName || host,
    sandboxSystem: resolveSandboxSystem(process.platform, version(), release()),
    deviceId: activeUid ? `${machineId}_${activeUid}` : machineId,
  };
  return cached;
}

export function setActiveDeviceUid(uid: string | null): void {
  activeUid = uid;
  cached = undefined;
}

export function setActiveDeviceName(name: string | null): void {
  activeDeviceName = name;
  cached = undefined;
}

export function resolveSandboxSystem(platform: string, osVersion: string, osRelease: string): string {
  if (platform === 'darwin') return 'macos';
  if (platform !== 'win32') return platform;
  const caption = osVersion.trim();
  if (caption) return caption;
  const build = Number(/^10\.0\.(\d+)$/.exec(osRelease.trim())?.[1] ?? 0);
  if (build >= 22000) return 'Windows 11';
  return build >= 10240 ? 'Windows 10' : 'windows';
}
