import { readFile } from 'node:fs/promises';
import { createSecureContext, rootCertificates, type SecureContext } from 'node:tls';
import type { Platform } from '#shell';
import { writeFileAtomic } from '../files/atomic-file.ts';

// The runtime's default CA list can't be replaced, so this list is passed to every client.
let trusted: readonly string[] = rootCertificates;
let merged = false;
let secureContext: SecureContext | undefined;
let sharedFile: string | undefined;

/**
 * TLS options for all of the core's HTTPS and WebSocket connections. The context is cached because
 * parsing the certificates blocks the event loop for about 100 ms.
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

/** Makes Node programs trust what the core trusts. Many companies read all TLS traffic with a certificate of their own. */
export const trustVariables = (): Record<string, string> => (sharedFile ? { NODE_EXTRA_CA_CERTS: sharedFile } : {});

/**
 * Adds the certificates that the system and `NODE_EXTRA_CA_CERTS` trust, and writes them to `file` for
 * `trustVariables`. Merges only once and never throws.
 */
export async function mergeSystemCAIntoDefaultTrust(
  platform: Pick<Platform, 'systemCertificates'>,
  file?: string,
): Promise<TrustMerge> {
  const system = merged
    ? []
    : [...(await platform.systemCertificates().catch(() => [])), ...(await extraAuthorities())];
  if (merged || system.length === 0) return { merged: false, systemCount: 0, total: 0 };
  const added = [...new Set(system)].filter((certificate) => !trusted.includes(certificate));
  trusted = [...trusted, ...added];
  secureContext = undefined;
  merged = true;
  if (file) {
    await writeFileAtomic(file, added.join('\n')).then(
      () => (sharedFile = file),
      () => undefined,
    );
  }
  return { merged, systemCount: added.length, total: trusted.length };
}

/** Node adds this file to its own list only, which `trusted` replaces. */
async function extraAuthorities(): Promise<string[]> {
  const { NODE_EXTRA_CA_CERTS: file } = process.env;
  return file
    ? readFile(file, 'utf8').then(
        (pem) => [pem],
        () => [],
      )
    : [];
}
