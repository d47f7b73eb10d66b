import { createSecureContext, rootCertificates, type SecureContext } from 'node:tls';
import type { Platform } from '#shell';

// The runtime can't replace its own list of trusted certificates, so every client is given this one.
let trusted: readonly string[] = rootCertificates;
let merged = false;
let secureContext: SecureContext | undefined;

/**
 * For every HTTPS and WebSocket connection of the core. The context is shared: to read the certificates
 * anew takes a tenth of a second, in which nothing else runs.
 */
export function tlsOptions(): { secureContext: SecureContext } {
  secureContext ??= createSecureContext({ ca: [...trusted] });
  return { secureContext };
}

export interface TrustMerge {
  merged: boolean;
  systemCount: number;
  total: number;
}

/** Adds the certificates that the system trusts; takes effect once and never fails. */
export async function mergeSystemCAIntoDefaultTrust(
  platform: Pick<Platform, 'systemCertificates'>,
): Promise<TrustMerge> {
  const system = merged ? [] : await platform.systemCertificates().catch(() => []);
  if (merged || system.length === 0) return { merged: false, systemCount: 0, total: 0 };
  const added = [...new Set(system)].filter((certificate) => !trusted.includes(certificate));
  trusted = [...trusted, ...added];
  secureContext = undefined;
  merged = true;
  return { merged, systemCount: added.length, total: trusted.length };
}
