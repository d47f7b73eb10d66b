/*
 * Loads an installed connector from its folder and refuses it if it doesn't match its signed
 * release. The signature comes first; the release then supplies the sizes and digests for the
 * manifest and the configuration, which are compared before they are parsed. The manifest must be
 * read before the configuration, because it names that file's path. `readPackageV2Descriptor` ends
 * with the receipt, while `readPreparedPackageV2` goes on to list the folder and hash the signed
 * files.
 */
import { join, resolve } from 'node:path';
import { validConnectorId } from '#shared/connectors/ids';
import { fieldsOf } from '#shared/lib/fields';
import { refuse } from '../errors.ts';
import {
  type ConnectorCliConfigV2,
  type ConnectorMcpConfigV2,
  type PackageConfig,
  parsePackageConfigV2,
} from './config.ts';
import { listFiles, readRegularFile, safeAncestors, verifyFiles } from './files.ts';
import { type ConnectorManifestV2, parsePackageManifestV2 } from './manifest.ts';
import {
  type ConnectorReleaseV2,
  RECEIPT_FILE,
  RELEASE_FILE,
  RELEASE_MAX_BYTES,
  type ReleaseFile,
  SIGNATURE_BYTES,
  SIGNATURE_FILE,
  type Verification,
  verifyPackageReleaseV2,
} from './release.ts';
import { decodeJson, isSha256, sha256 } from './values.ts';

const MANIFEST_FILE = 'connector.json';
/**
 * Applies separately to the manifest, the configuration and the receipt, which are each read into
 * memory whole.
 */
const DESCRIPTOR_MAX_BYTES = 1024 * 1024;

/** One installed version of a connector. */
export interface ConnectorPackageDescriptor<Config = PackageConfig> {
  manifest: ConnectorManifestV2;
  config: Config;
  /** Absolute. */
  directory: string;
  /**
   * Comes from the receipt, not from the signed release. Only its form is checked here.
   */
  digest: string;
  release: ConnectorReleaseV2;
}

export type CliPackage = ConnectorPackageDescriptor<ConnectorCliConfigV2>;
export type McpPackage = ConnectorPackageDescriptor<ConnectorMcpConfigV2>;

/**
 * Tests the manifest's kind, and thereby narrows the type of `config` for the caller.
 */
export const isCliPackage = (pack: ConnectorPackageDescriptor): pack is CliPackage => pack.manifest.kind === 'cli';
export const isMcpPackage = (pack: ConnectorPackageDescriptor): pack is McpPackage => pack.manifest.kind === 'mcp';

/** Verifies the signature and the files that describe the package, but not its payload. */
export async function readPackageV2Descriptor(
  directory: string,
  id: string,
  options: Verification,
): Promise<ConnectorPackageDescriptor> {
  options.signal?.throwIfAborted();
  // Must run before the first read, so that no read goes through a link. A missing folder passes
  // this step and fails at the first read.
  await safeAncestors(directory);
  if (!validConnectorId(id)) refuse('连接器 id 无效');
  const read = (path: string, maxBytes: number, tooLarge: string) =>
    readRegularFile(join(directory, path), maxBytes, tooLarge);

  // The raw bytes are kept, because both the signature and the receipt's digest cover them exactly
  // as stored.
  const releaseBytes = await read(RELEASE_FILE, RELEASE_MAX_BYTES, '连接器签名元数据无效');
  const signature = await read(SIGNATURE_FILE, SIGNATURE_BYTES, '连接器签名元数据无效');
  const release = verifyPackageReleaseV2(releaseBytes, signature, id, options);
  // No entry can replace another, because the release has already refused repeated paths.
  const signed = new Map(release.files.map((file) => [file.path, file]));
  const readSigned = async (path: string) => {
    const entry = signed.get(path);
    if (!entry || entry.size > DESCRIPTOR_MAX_BYTES) refuse('连接器签名描述文件缺失或超过上限');
    const changed = '连接器描述文件完整性校验失败';
    // With the signed size as the limit, a file that has grown is refused before it is read. One
    // that has shrunk fails the length check below.
    const bytes = await read(path, entry.size, changed);
    if (bytes.length !== entry.size || sha256(bytes) !== entry.sha256) refuse(changed);
    // Decodes the same bytes that were hashed. A second read could return different content.
    return decodeJson(bytes);
  };

  const manifest = parsePackageManifestV2(await readSigned(MANIFEST_FILE), id);
  // The release repeats the manifest's identity, and both must agree before the configuration is
  // interpreted.
  validateReleaseManifest(release, manifest);
  const config = parsePackageConfigV2(await readSigned(manifest.config), manifest);
  validateRequiredFiles(manifest, config, signed);

  const badReceipt = '连接器本机安装凭据无效';
  const { schemaVersion, releaseDigest, digest } = fieldsOf(
    decodeJson(await read(RECEIPT_FILE, DESCRIPTOR_MAX_BYTES, badReceipt)),
  );
  // The receipt can't be in the signed list, so the digest of the release file ties it to this
  // release. A receipt of another version fails here.
  if (schemaVersion !== 2 || releaseDigest !== sha256(releaseBytes) || !isSha256(digest)) refuse(badReceipt);
  return { manifest, config, directory: resolve(directory), digest, release };
}

/** Also verifies that the folder holds exactly the signed files, unchanged. */
export async function readPreparedPackageV2(
  directory: string,
  id: string,
  options: Verification,
): Promise<ConnectorPackageDescriptor> {
  const pack = await readPackageV2Descriptor(directory, id, options);
  const { files } = pack.release;
  const found = new Set(await listFiles(directory));
  // These three lie in the folder but can't be signed entries. Any other file in `.integrity`
  // stays in `found` and makes the counts differ.
  for (const path of [RELEASE_FILE, SIGNATURE_FILE, RECEIPT_FILE]) found.delete(path);
  // Signed paths are unique, so equal counts and no missing path mean equal sets. With 5 signed
  // files, a sixth on disk fails by count and a renamed one by name.
  if (found.size !== files.length || !files.every(({ path }) => found.has(path))) {
    refuse('连接器安装文件与完整签名清单不一致');
  }
  // Hashing comes after the listing, which has refused links and special files.
  await verifyFiles(directory, files, options.signal);
  return pack;
}

/**
 * The comparison is by JSON text, so the platforms must also be in the same order in both files.
 */
function validateReleaseManifest(release: ConnectorReleaseV2, manifest: ConnectorManifestV2): void {
  const identity = ({ id, publisher, version, hostApi, platforms }: ConnectorReleaseV2 | ConnectorManifestV2) =>
    JSON.stringify([id, publisher, version, hostApi, platforms]);
  if (identity(release) !== identity(manifest)) refuse('连接器签名发布身份与清单不一致');
}

function validateRequiredFiles(
  manifest: ConnectorManifestV2,
  config: PackageConfig,
  signed: Map<string, ReleaseFile>,
): void {
  const { kind, skills, display } = manifest;
  // A package has one driver: a `cli` package must not sign `mcp.json`, nor an `mcp` package
  // `cli.json`.
  if (
    !signed.has(MANIFEST_FILE) ||
    !signed.has(manifest.config) ||
    signed.has(kind === 'cli' ? 'mcp.json' : 'cli.json')
  ) {
    refuse('连接器配置文件缺失或驱动冲突');
  }
  if ('runtime' in config && !signed.has(config.runtime.entry)) refuse('连接器 CLI 入口未被签名清单覆盖');
  if (!skills.every((skill) => signed.has(`skills/${skill}/SKILL.md`))) refuse('连接器缺少声明的 Skill');
  if (display.icon && !display.icon.startsWith('https://') && !signed.has(display.icon)) {
    refuse('连接器图标未被签名清单覆盖');
  }
  // The slash after the name keeps `skills/connector-mail-send2/` from passing as part of
  // `connector-mail-send`.
  const isUndeclared = (path: string) =>
    path.startsWith('skills/') && !skills.some((skill) => path.startsWith(`skills/${skill}/`));
  if ([...signed.keys()].some(isUndeclared)) refuse('连接器包包含未声明的 Skill');
}
