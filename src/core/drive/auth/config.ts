import { textOf } from '#shared/lib/fields';
import { normalizeDriveHostname } from '../rest/hostname.ts';

export interface CloudDriveAuthConfig {
  host: string;
  clientId: string;
  clientSecret: string;
}

/** Returns undefined unless all four variables are set. */
export function readCloudDriveAuthConfig(env = process.env): CloudDriveAuthConfig | undefined {
  const host = normalizeDriveHostname(env.CLOUD_DRIVE_AUTH_HOSTNAME);
  const clientId = textOf(env.CLOUD_DRIVE_CLIENT_ID);
  const clientSecret = textOf(env.CLOUD_DRIVE_CLIENT_SECRET);
  const hasService = normalizeDriveHostname(env.CLOUD_DRIVE_SERVICE_HOSTNAME) !== null;
  return host && clientId && clientSecret && hasService ? { host, clientId, clientSecret } : undefined;
}
