/*
 * Keeps a connector from going back to an older release or changing one it has already accepted.
 * preparePackageV2 reads the state under the store lock, checks the new release against it, and
 * writes the advanced state after the version folder is in place. A missing file means a first
 * install, while a damaged one blocks every install of that connector.
 */
import { validConnectorId } from '#shared/connectors/ids';
import { errorCode } from '#shared/lib/errors';
import { refuse } from '../errors.ts';
import { readRegularFile } from '../package/files.ts';
import { type ConnectorReleaseV2, RELEASE_MAX_BYTES } from '../package/release.ts';
import { decodeJson, isIntegerIn, isSha256, record } from '../package/values.ts';
import { comparePackageV2Versions, semver } from '../package/versions.ts';

const DAMAGED = '连接器发布信任状态损坏，不能重置后继续安装';

/** The last release that was accepted for a connector. It only moves forward. */
export interface ConnectorTrustState {
  schemaVersion: 1;
  publisher: string;
  releaseSequence: number;
  releaseDigest: string;
  version: string;
  /** The release digest of every version ever accepted. */
  versions: Record<string, string>;
}

/** Returns undefined only if the file doesn't exist. */
export async function readTrust(path: string): Promise<ConnectorTrustState | undefined> {
  try {
    const state = record(decodeJson(await readRegularFile(path, RELEASE_MAX_BYTES, DAMAGED)), DAMAGED);
    const versions = record(state.versions, DAMAGED);
    // semver throws on a malformed version, which the catch below leads to the same refusal as
    // other damage.
    for (const version of [state.version, ...Object.keys(versions)]) semver(version);
    const hasDigests = [state.releaseDigest, ...Object.values(versions)].every(isSha256);
    const hasIdentity = validConnectorId(state.publisher) && isIntegerIn(state.releaseSequence, 1);
    if (state.schemaVersion === 1 && hasIdentity && hasDigests) return state as unknown as ConnectorTrustState;
  } catch (error) {
    // Any other failure, including a read error, falls through to the refusal, so it can't pass
    // for a first install.
    if (errorCode(error) === 'ENOENT') return undefined;
  }
  return refuse(DAMAGED);
}

export function assertReleaseProgress(
  previous: ConnectorTrustState | undefined,
  release: ConnectorReleaseV2,
  releaseDigest: string,
): void {
  if (!previous) return;
  if (release.publisher !== previous.publisher) refuse('连接器发布者变化需要受信迁移');
  const step = release.releaseSequence - previous.releaseSequence;
  // Step 0 with the same digest is a repeated install and passes. Gaps are fine: 2 may be followed
  // by 5.
  if (step < 0 || (step === 0 && releaseDigest !== previous.releaseDigest)) refuse('连接器发布序号回退或冲突');
  if (comparePackageV2Versions(release.version, previous.version) < 0) refuse('连接器版本降级被阻止');
  // A version not seen before falls back to the new digest and so equals it. A known one must have
  // the digest recorded for it.
  if ((previous.versions[release.version] ?? releaseDigest) !== releaseDigest) {
    refuse('连接器版本不可变，同版本内容变化被阻止');
  }
}

export function advanceTrust(
  previous: ConnectorTrustState | undefined,
  { publisher, releaseSequence, version }: ConnectorReleaseV2,
  releaseDigest: string,
): ConnectorTrustState {
  // Spreading an undefined state adds nothing, so the first install starts a map with one version.
  const versions = { ...previous?.versions, [version]: releaseDigest };
  return { schemaVersion: 1, publisher, releaseSequence, releaseDigest, version, versions };
}
