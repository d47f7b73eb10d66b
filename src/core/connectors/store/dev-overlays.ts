// Lets a connector's author try a package in a development build, before it is published.
import { createPublicKey } from 'node:crypto';
import { lstat, readFile } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { validConnectorId } from '#shared/connectors/ids';
import { type Fields, fieldsOf } from '#shared/lib/fields';
import { refuse } from '../errors.ts';
import { FIRST_PARTY_PUBLISHER } from '../package/release.ts';
import { isIntegerIn, isSha256, sha256 } from '../package/values.ts';
import { CONNECTOR_PACK_MAX_BYTES, type PackageDownloader } from './download.ts';
import { readTrustedKeys, tryReadJson } from './trusted-keys.ts';

/**
 * Typed as unknown so that includes accepts a value from the key file before anything has checked
 * its type.
 */
const CONNECTOR_DEV_PILOT_IDS: unknown[] = ['pilot-cli', 'pilot-token', 'pilot-oauth'];
const LIST_MAX_BYTES = 65_536;

/** Returns the installation's keys and the one pilot key in `file`. */
export function connectorDevTrustKeys(resourcesDir: string, isPackaged: boolean, file?: string): unknown[] | undefined {
  // A packaged build ignores the file even when one is given.
  if (isPackaged || !file) return undefined;
  const installed = readTrustedKeys(resourcesDir);
  const pilot = tryReadJson(file);
  // A file that is missing or not JSON reads as undefined, so it fails the array test and is
  // refused.
  if (!Array.isArray(installed) || !Array.isArray(pilot) || pilot.length !== 1) refuse('连接器联调公钥配置无效');
  const key = fieldsOf(pilot[0]);
  // The keyId must be new: a release whose key id matches two trusted entries is refused as signed
  // by an unknown key.
  if (!isPilotKey(key) || installed.some((other) => fieldsOf(other).keyId === key.keyId))
    refuse('连接器联调公钥范围无效');
  return [...(installed as unknown[]), key];
}

function isPilotKey({ keyId, publisher, idPatterns: ids, revoked, publicKey }: Fields): boolean {
  if (typeof keyId !== 'string' || !/^pelvo-pilot-[a-z0-9-]+$/.test(keyId)) return false;
  if (publisher !== FIRST_PARTY_PUBLISHER || revoked || !Array.isArray(ids) || ids.length === 0) return false;
  // The set is smaller than the list when an id repeats. Ids are compared as whole strings, so a
  // wildcard such as "*" is refused, not expanded.
  if (new Set(ids).size < ids.length || !ids.every((id) => CONNECTOR_DEV_PILOT_IDS.includes(id))) return false;
  try {
    // createPublicKey throws on malformed input, which the catch turns into a plain false.
    return createPublicKey(publicKey as string).asymmetricKeyType === 'ed25519';
  } catch {
    return false;
  }
}

/** Returns a downloader that takes the packages listed in `file` from the disk. */
export function connectorDevPackageDownloader(
  isPackaged: boolean,
  file: string | undefined,
  fallback: PackageDownloader,
): PackageDownloader | undefined {
  if (isPackaged || !file) return undefined;
  // The list is read once, here, so a bad one throws before any download and later edits to it
  // have no effect.
  const packages = readPackageList(file);
  return async (url, signal, id) => {
    signal.throwIfAborted();
    const local = packages.get(id);
    if (!local) return fallback(url, signal, id);
    // lstat doesn't follow a symbolic link, so a link to a zip fails the isFile test below, just
    // as a missing file does.
    const stats = await lstat(local.path).catch(() => undefined);
    // The size is checked before the read, so an oversized file is never loaded into memory.
    if (!stats?.isFile() || stats.size > CONNECTOR_PACK_MAX_BYTES) refuse('连接器本地联调包无效或超过大小上限');
    const bytes = await readFile(local.path, { signal });
    // The file may change between lstat and readFile. The digest from the list decides which bytes
    // are accepted.
    if (bytes.length !== stats.size || sha256(bytes) !== local.digest) refuse('连接器本地联调包摘要不匹配');
    return bytes;
  };
}

function readPackageList(file: string): Map<string, { path: string; digest: string }> {
  const invalid = '连接器本地联调包配置无效';
  const { schemaVersion, packages } = fieldsOf(tryReadJson(file, LIST_MAX_BYTES));
  if (schemaVersion !== 1 || !Array.isArray(packages) || !isIntegerIn(packages.length, 1, 32)) refuse(invalid);
  const list = new Map<string, { path: string; digest: string }>();
  for (const { id, zipPath, sha256: digest } of packages.map(fieldsOf)) {
    // A repeated id is refused, because the map would silently keep the later entry.
    if (!validConnectorId(id) || list.has(id) || !isSha256(digest)) refuse(invalid);
    if (typeof zipPath !== 'string' || !/\.zip$/i.test(zipPath)) refuse(invalid);
    // A relative zipPath is taken from the folder of the list, not from the working directory. An
    // absolute one stays as it is.
    list.set(id, { path: resolve(dirname(file), zipPath), digest });
  }
  return list;
}
