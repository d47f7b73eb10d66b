import { access } from 'node:fs/promises';
import { join } from 'node:path';
import { stripUrlQuery, writeFileAtomic } from '#core/base';
import { fieldsOf, textOf } from '#shared/lib/fields';
import { readJson } from '../folders.ts';

export const SKILL_ORIGIN_FILE = '.zarn-origin.json';

/** Who owns an installed skill's folder. The user's own skills and those of connectors have no marker. */
export interface SkillOrigin {
  source: 'market' | 'builtin';
  /** The pack's address without its query. A different address in the market means an update. */
  sourceUrl?: string;
  packMd5?: string;
  /** Present if the pack's signature was verified. */
  signed?: true;
  updatedAt?: string;
}

export async function readSkillOrigin(skillDir: string): Promise<SkillOrigin | null> {
  const marker = fieldsOf(await readJson(join(skillDir, SKILL_ORIGIN_FILE)));
  const { source } = marker;
  if (source !== 'market' && source !== 'builtin') return null;
  const sourceUrl = stripUrlQuery(textOf(marker.sourceUrl) ?? '');
  const packMd5 = md5Of(marker.packMd5);
  const updatedAt = textOf(marker.updatedAt);
  return {
    source,
    ...(sourceUrl && { sourceUrl }),
    ...(packMd5 && { packMd5 }),
    ...(marker.signed === true && { signed: true }),
    ...(updatedAt && { updatedAt }),
  };
}

/** Throws if the folder is missing. */
export async function writeSkillOrigin(skillDir: string, origin: SkillOrigin): Promise<void> {
  const { source, sourceUrl, packMd5, signed, updatedAt = new Date().toISOString() } = origin;
  const marker = {
    source,
    ...(sourceUrl && { sourceUrl: stripUrlQuery(sourceUrl) }),
    ...(packMd5 && { packMd5: packMd5.toLowerCase() }),
    signed,
    updatedAt,
  };
  await access(skillDir);
  await writeFileAtomic(join(skillDir, SKILL_ORIGIN_FILE), JSON.stringify(marker, null, 2));
}

export function md5Of(value: unknown): string | undefined {
  const text = textOf(value)?.toLowerCase();
  return text && /^[\da-f]{32}$/.test(text) ? text : undefined;
}
