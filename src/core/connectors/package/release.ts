/*
 * Decides whether a release was signed by a key entitled to its connector id, and returns its
 * checked contents. The bytes are decoded once to find the key, and the signature is verified over
 * those same bytes. Only then are the remaining members checked and copied into a new object. Each
 * failure goes through `refuse`, so a returned release has passed all the steps.
 */
import { createPublicKey, verify } from 'node:crypto';
import { validConnectorId } from '#shared/connectors/ids';
import { type Fields, itemsOf } from '#shared/lib/fields';
import { refuse } from '../errors.ts';
import {
  type PackagePlatform,
  boundedText,
  decodeJson,
  isIntegerIn,
  isSha256,
  packageV2Path,
  platforms,
  record,
} from './values.ts';
import { semver } from './versions.ts';

const MIB = 1024 * 1024;
export const CONNECTOR_V2_MAX_FILES = 4000;
const CONNECTOR_V2_MAX_FILE_BYTES = 128 * MIB;
export const CONNECTOR_V2_MAX_EXPANDED_BYTES = 256 * MIB;
export const RELEASE_MAX_BYTES = 4 * MIB;
export const SIGNATURE_BYTES = 64;

export const RELEASE_FILE = '.integrity/release.json';
export const SIGNATURE_FILE = '.integrity/release.sig';
export const RECEIPT_FILE = '.integrity/receipt.json';

/** The only publisher whose keys may sign every id. */
export const FIRST_PARTY_PUBLISHER = 'pelvo-devu';

/**
 * Any other member makes a release invalid even if its signature matches, so a member added to the
 * format must be added here too.
 */
const MEMBERS = [
  'schemaVersion',
  'id',
  'publisher',
  'version',
  'hostApi',
  'platforms',
  'releaseSequence',
  'keyId',
  'files',
];

/**
 * Within a release, paths are unique regardless of case, and `sha256` is in lowercase hex.
 */
export interface ReleaseFile {
  path: string;
  size: number;
  sha256: string;
}

export interface ConnectorReleaseV2 {
  schemaVersion: 2;
  id: string;
  publisher: string;
  version: string;
  hostApi: string;
  platforms: PackagePlatform[];
  releaseSequence: number;
  keyId: string;
  files: ReleaseFile[];
}

export interface ConnectorTrustedKey {
  keyId: string;
  publisher: string;
  /** An Ed25519 key in PEM. */
  publicKey: string;
  /** Exact ids, "prefix-*" or "*". */
  idPatterns: string[];
  revoked?: boolean;
}

export interface Verification {
  /** `ConnectorTrustedKey` records. Each is validated when a release names it. */
  trustKeys: readonly unknown[];
  signal?: AbortSignal;
}

/** Nothing but the key's id is trusted or examined before the signature has been verified. */
export function verifyPackageReleaseV2(
  bytes: Buffer,
  signature: Buffer,
  id: string,
  { trustKeys }: Verification,
): ConnectorReleaseV2 {
  // `TextDecoder` silently drops a byte order mark, so `decodeJson` wouldn't notice one.
  const hasByteOrderMark = bytes.subarray(0, 3).toString('hex') === 'efbbbf';
  if (!isIntegerIn(bytes.length, 1, RELEASE_MAX_BYTES) || signature.length !== SIGNATURE_BYTES || hasByteOrderMark) {
    refuse('连接器签名元数据无效');
  }
  const raw = record(decodeJson(bytes), '连接器发布文件不是 JSON 对象');
  const key = createPublicKey(signingKey(raw, id, trustKeys).publicKey);
  // Ed25519 takes no separate digest, hence the null. With null the algorithm follows from the
  // key, so the key's type is checked first.
  if (key.asymmetricKeyType !== 'ed25519' || !verify(null, bytes, key, signature)) refuse('连接器包签名校验失败');

  const { publisher, releaseSequence, keyId } = record(raw, '连接器发布文件含有未知字段', MEMBERS);
  // The release must name the connector that was asked for; a valid signature for another id isn't
  // enough.
  const isOwn = raw.schemaVersion === 2 && raw.id === id && validConnectorId(id);
  if (!isOwn || !validConnectorId(publisher) || !isIntegerIn(releaseSequence, 1) || !validConnectorId(keyId)) {
    refuse('连接器发布身份无效');
  }
  const version = semver(raw.version);
  const supported = platforms(raw.platforms);
  const hostApi = boundedText(raw.hostApi, 128, '连接器宿主 API 范围无效');
  const files = signedFiles(raw.files);
  return { schemaVersion: 2, id, publisher, version, hostApi, platforms: supported, releaseSequence, keyId, files };
}

/**
 * Exactly one key must have the id. If two share it, neither is used, because the choice would be
 * arbitrary.
 */
function signingKey(release: Fields, id: string, trustKeys: readonly unknown[]): ConnectorTrustedKey {
  const matches = itemsOf(trustKeys).filter(({ keyId }) => keyId === release.keyId);
  const key = matches.length === 1 ? trustedKey(matches[0]!) : undefined;
  // `mail-*` becomes the prefix `mail-`, which covers `mail-work` but neither `mail` nor
  // `mailbox`. `*` becomes an empty prefix, which covers every id.
  const covers = (pattern: string) => (pattern.endsWith('*') ? id.startsWith(pattern.slice(0, -1)) : pattern === id);
  if (!key || key.revoked || key.publisher !== release.publisher || !key.idPatterns.some(covers)) {
    refuse('连接器发布密钥未知、已撤销或超出授权范围');
  }
  return key;
}

function trustedKey(key: Fields): ConnectorTrustedKey {
  const { publisher, publicKey, idPatterns } = key;
  // The ending `-*` is removed before the check, so `mail-*` is tested as the id `mail`. A bare
  // `*` is left to the first-party publisher.
  const isPattern = (pattern: unknown) =>
    pattern === '*'
      ? publisher === FIRST_PARTY_PUBLISHER
      : typeof pattern === 'string' && validConnectorId(pattern.replace(/-\*$/, ''));
  const hasPatterns = Array.isArray(idPatterns) && idPatterns.length > 0 && idPatterns.every(isPattern);
  if (typeof publisher !== 'string' || typeof publicKey !== 'string' || !hasPatterns)
    refuse('连接器发布密钥授权配置无效');
  // `keyId` needs no check here, because it has already matched the release's.
  return key as unknown as ConnectorTrustedKey;
}

function signedFiles(value: unknown): ReleaseFile[] {
  if (!Array.isArray(value) || !isIntegerIn(value.length, 1, CONNECTOR_V2_MAX_FILES)) refuse('连接器签名文件清单无效');
  const message = '连接器签名文件条目无效';
  const seen = new Set<string>();
  let total = 0;
  return value.map((item) => {
    const { path: rawPath, size, sha256 } = record(item, message, ['path', 'size', 'sha256']);
    const path = packageV2Path(rawPath);
    // Names that differ only in case are one file on Windows, so `A.txt` and `a.txt` count as
    // duplicates. The returned path keeps its case.
    const folded = path.toLowerCase();
    // The `.integrity/` folder is reserved for the release, its signature and the receipt, so a
    // payload can't replace them.
    if (folded.startsWith('.integrity/') || seen.has(folded)) refuse(message);
    if (!isIntegerIn(size, 0, CONNECTOR_V2_MAX_FILE_BYTES) || !isSha256(sha256)) refuse(message);
    seen.add(folded);
    // Adds up declared sizes before anything is unpacked. Two files of 128 MiB just reach the
    // limit and pass; one more byte is refused.
    total += size;
    if (total > CONNECTOR_V2_MAX_EXPANDED_BYTES) refuse('连接器签名载荷超过上限');
    return { path, size, sha256 };
  });
}
