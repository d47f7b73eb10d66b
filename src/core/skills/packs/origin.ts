import { access, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { StateFile, stripUrlQuery } from '#core/base';
import { defined, type EveryField, isFields, textOf } from '#shared/lib/fields';
import { SKILL_ORIGIN_FILE } from '../folders.ts';
import { contentFiles, hashDirectory } from './digests.ts';

/** Who owns an installed skill's folder. The user's own skills and those of connectors have no marker. */
export interface SkillOrigin {
  source: 'market' | 'builtin';
  /** The pack's address without its query. A different address in the market means an update. */
  sourceUrl?: string;
  packMd5?: string;
  /** Present if the pack's signature was verified. */
  signed?: true;
  /** The digest of the folder as it was installed. */
  content?: string;
  updatedAt?: string;
}

const FORMAT = {
  initial: (): SkillOrigin | null => null,
  parse(marker: unknown): SkillOrigin | null | undefined {
    if (!isFields(marker)) return undefined;
    const { source } = marker;
    if (source !== 'market' && source !== 'builtin') return null;
    return defined({
      source,
      sourceUrl: stripUrlQuery(textOf(marker.sourceUrl) ?? '') || undefined,
      packMd5: md5Of(marker.packMd5),
      signed: marker.signed === true || undefined,
      content: textOf(marker.content),
      updatedAt: textOf(marker.updatedAt),
    } satisfies EveryField<SkillOrigin>);
  },
};

const MOMENT_MS = 60_000;

const openMarker = (skillDir: string) => new StateFile(join(skillDir, SKILL_ORIGIN_FILE), FORMAT);

/** Rejects if the marker can't be read: without one, the skill would count as the user's own. */
export function readSkillOrigin(skillDir: string): Promise<SkillOrigin | null> {
  return openMarker(skillDir).read();
}

/** Marks a folder whose files have just been installed. Throws if it is missing. */
export async function writeSkillOrigin(skillDir: string, origin: SkillOrigin): Promise<void> {
  await access(skillDir);
  await changeSkillOrigin(skillDir, { ...origin, content: await hashDirectory(skillDir) });
}

/** Corrects what the marker says about the skill's owner. */
export async function changeSkillOrigin(skillDir: string, origin: SkillOrigin): Promise<void> {
  const { source, sourceUrl, packMd5, signed, content, updatedAt = new Date().toISOString() } = origin;
  await openMarker(skillDir).change(() => ({
    source,
    ...(sourceUrl && { sourceUrl: stripUrlQuery(sourceUrl) }),
    ...(packMd5 && { packMd5: packMd5.toLowerCase() }),
    signed,
    content,
    updatedAt,
  }));
}

/** Whether a file of the package was changed or removed. Skills may keep files of their own in their folder. */
export async function isAdapted(skillDir: string, origin: SkillOrigin): Promise<boolean> {
  const later = await laterFiles(skillDir, origin);
  if (!origin.content) return later.length > 0;
  const digests = [await hashDirectory(skillDir), await hashDirectory(skillDir, later)];
  return !digests.includes(origin.content);
}

/** As `isAdapted`, but files that were added count too: nothing else has them. */
export async function hasOwnContent(skillDir: string, origin: SkillOrigin): Promise<boolean> {
  return (await isAdapted(skillDir, origin)) || (await laterFiles(skillDir, origin)).length > 0;
}

/** Returns the files that were added or changed since the skill was installed. */
export async function laterFiles(skillDir: string, { content, updatedAt }: SkillOrigin): Promise<string[]> {
  const files = await contentFiles(skillDir);
  const times = await Promise.all(files.map(async (file) => (await stat(join(skillDir, file))).mtimeMs));
  // Earlier versions stored no digest, and changed the date afterwards. They wrote all files within a moment.
  const installedAt = content && updatedAt ? Date.parse(updatedAt) : Math.min(...times) + MOMENT_MS;
  return files.filter((_, index) => Math.floor(times[index]!) > installedAt);
}

export function md5Of(value: unknown): string | undefined {
  const text = textOf(value)?.toLowerCase();
  return text && /^[\da-f]{32}$/.test(text) ? text : undefined;
}
