/*
 * Turns a set of files into a zip archive and signs their contents. The signature covers the files
 * and not the archive, so it doesn't depend on compression. Faults are added as extra entries on a
 * copy, and the given files stay as they are.
 */
import { constants, createHash, generateKeyPairSync, type KeyPairKeyObjectResult, sign } from 'node:crypto';
import { zipSync } from 'fflate';
import type { PackFault } from './control.ts';

/** The contents of a pack, by path. */
export type PackFiles = Record<string, string | Uint8Array>;

/** Fixed, so that the same files always give the same bytes. */
const PACKED_AT = new Date(2025, 0, 1);
const BOMB_BYTES = 64 * 1024 * 1024;
/**
 * Matches these entries at any depth, and signing skips them.
 */
const IGNORED = /(^|\/)(__MACOSX\/|\.DS_Store$)/;

/**
 * Created on the first signing and then shared, so all packs of a process have the same public key
 * and a restart brings a new one.
 */
let keys: KeyPairKeyObjectResult | undefined;

export function buildPack(files: PackFiles): Buffer {
  const entries = Object.entries(files).map(([path, data]) => [path, toBytes(data)] as const);
  return Buffer.from(zipSync(Object.fromEntries(entries), { mtime: PACKED_AT, level: 1 }));
}

/** Signs the files' content hash with this process's key. */
export function signPack(files: PackFiles): { signature: string; pubKey: string } {
  keys ??= generateKeyPairSync('rsa', { modulusLength: 2048 });
  // Sorting the digests makes the order of the files irrelevant. What gets signed is the hex text
  // of the combined hash, not its raw bytes, and a verifier must do the same.
  const digests = Object.entries(files).flatMap(([path, data]) => (IGNORED.test(path) ? [] : [sha256(data)]));
  const options = { key: keys.privateKey, padding: constants.RSA_PKCS1_PSS_PADDING, saltLength: 32 };
  return {
    signature: sign('sha256', Buffer.from(sha256(digests.sort().join('\n'))), options).toString('base64'),
    pubKey: keys.publicKey.export({ type: 'spki', format: 'der' }).toString('base64'),
  };
}

/** Applies the faults that a publisher could have signed. */
export function publishedFiles(files: PackFiles, fault: PackFault | undefined): PackFiles {
  switch (fault) {
    case 'escape':
      return { ...files, '../../escaped.txt': 'outside' };
    case 'bomb':
      // Zeros compress to a tiny fraction, so the archive is small but unpacks to 64 MiB.
      return { ...files, 'zeros.bin': new Uint8Array(BOMB_BYTES) };
    case 'ignored-entries':
      return { ...files, '__MACOSX/._SKILL.md': 'unsigned', '.DS_Store': 'unsigned' };
    default:
      return files;
  }
}

function toBytes(data: string | Uint8Array): Uint8Array {
  return typeof data === 'string' ? Buffer.from(data) : data;
}

function sha256(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex');
}
