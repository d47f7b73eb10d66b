import { rootCertificates } from 'node:tls';

// The runtime can't replace its own list, so every client is given this one.
let trusted: string[] = [...rootCertificates];

/** For every HTTPS and WebSocket connection of the core. */
export function tlsOptions(): { ca: string[] } {
  return { ca: trusted };
}

export interface TrustMerge {
  merged: boolean;
  systemCount: number;
  total: number;
}

let merged = false;

/** Adds the certificates that the system trusts; takes effect once. */
export async function mergeSystemCAIntoDefaultTrust(platform: {
  systemCertificates(): Promise<string[]>;
}): Promise<TrustMerge> {
  const unchanged = { merged: false, systemCount: 0, total: 0 };
  if (merged) return unchanged;
  const system = await platform.systemCertificates().catch(() => []);
  if (merged || system.length === 0) return unchanged;
  const added = [...new Set(system)].filter((certificate) => !trusted.includes(certificate));
  trusted = [...trusted, ...added];
  merged = true;
  return { merged, systemCount: added.length, total: trusted.length };
}
