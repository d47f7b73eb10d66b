import type { ChangelogRelease, InstallKind } from '#shared/desktop/updates';
import { type Fields, firstText, isFields, itemsOf } from '#shared/lib/fields';
import { parseOlderChangelog, parseUpdateLog, UNNAMED_CHANGE } from './changelog.ts';
import { compareVersion, isVersion } from './versions.ts';

/** The parsed update feed. */
export interface UpdateFeed {
  version: string;
  /** Versions below this are no longer supported. */
  minVersion?: string;
  notes?: string;
  changelog: ChangelogRelease[];
  full?: Installer;
  delta: DeltaInstaller[];
}

interface Installer {
  url: string;
  sha256: string;
  size?: number;
}

interface DeltaInstaller extends Installer {
  size: number;
  /** The version that this delta applies to. */
  from: string;
}

/** The installer selected for the running version. */
export interface UpdateArtifact extends Installer {
  kind: InstallKind;
}

/** Every installer in the result has a digest to verify it against. */
export function parseUpdateFeed(value: unknown): UpdateFeed {
  if (!isFields(value)) throw new Error('更新清单不是 JSON 对象');
  const version = firstText(value.version);
  if (!version || !isVersion(version)) throw new Error('更新清单缺少有效 version');

  const log = parseUpdateLog(value.updateLog, version);
  const newest = log[0]?.items[0];
  const notes = firstText(value.notes, newest?.description, newest?.title);
  const publishedAt = firstText(value.publishedAt, itemsOf(value.updateLog)[0]?.publishedAt);
  return {
    version,
    minVersion: firstText(value.minVersion),
    notes: notes === UNNAMED_CHANGE ? undefined : notes,
    changelog: log.length > 0 ? log : parseOlderChangelog(value, version, publishedAt),
    full: parseFullInstaller(value),
    delta: itemsOf(value.delta).flatMap(parseDelta),
  };
}

function parseFullInstaller(feed: Fields): Installer | undefined {
  const win = isFields(feed.win) ? feed.win : {};
  const url = firstText(win.url, feed.url, feed.downloadUrl);
  if (!url) return undefined;
  const sha256 = parseDigest(win.sha256) ?? parseDigest(feed.sha256);
  if (!sha256) throw new Error('更新清单缺少有效 sha256（安全策略：无校验值的安装包拒绝下载）');
  return { url, sha256, size: [win.size, feed.size].find(isSize) };
}

function parseDelta(row: Fields): DeltaInstaller[] {
  const from = firstText(row.from);
  const url = firstText(row.url);
  const sha256 = parseDigest(row.sha256);
  return from && url && sha256 && isSize(row.size) ? [{ from, url, sha256, size: row.size }] : [];
}

function parseDigest(value: unknown): string | undefined {
  return typeof value === 'string' && /^[\da-f]{64}$/i.test(value) ? value.toLowerCase() : undefined;
}

function isSize(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

export function isRemoteNewer(running: string, feed: UpdateFeed): boolean {
  return compareVersion(feed.version, running) === 1;
}

export function isUpdateForced(running: string, { minVersion }: UpdateFeed): boolean {
  return minVersion !== undefined && compareVersion(running, minVersion) === -1;
}

export function pickUpdateArtifact(running: string, { full, delta }: UpdateFeed): UpdateArtifact | undefined {
  const match = delta.find(({ from }) => from === running);
  if (match && !isDeltaTooLarge(match, full)) return { kind: 'delta', ...match };
  return full && { kind: 'full', ...full };
}

/** A delta that is no smaller than the full installer adds risk and saves nothing. */
function isDeltaTooLarge(delta: DeltaInstaller, full?: Installer): boolean {
  return full?.size !== undefined && delta.size >= full.size;
}
