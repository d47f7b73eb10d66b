import { join } from 'node:path';
import { writeFileAtomic } from '#core/base';
import { SerialQueue } from '#shared/lib/async';
import { fieldsOf, textOf } from '#shared/lib/fields';
import { readJson } from '../folders.ts';
import { hashDirectory, sha256 } from '../packs/digests.ts';

const SKILLS_SYNC_STAMP_FILE = 'skills-sync.json';

/** The built-in skills that were copied for a user, by slug. */
export type SkillsSyncStamp = Map<string, { version: string; hash: string }>;

const changes = new SerialQueue();

/** Lets `change` edit the user's stamp, and writes it if it differs. Changes run one at a time. */
export function withStamp<T>(userRoot: string, change: (stamp: SkillsSyncStamp) => Promise<T>): Promise<T> {
  const file = join(userRoot, SKILLS_SYNC_STAMP_FILE);
  const format = (stamp: SkillsSyncStamp) => JSON.stringify({ skills: Object.fromEntries(stamp) }, null, 2);
  return changes.run(async () => {
    const stamp: SkillsSyncStamp = new Map();
    for (const [slug, record] of Object.entries(fieldsOf(fieldsOf(await readJson(file)).skills))) {
      const { version, hash } = fieldsOf(record);
      stamp.set(slug, { version: textOf(version) ?? '', hash: textOf(hash) ?? '' });
    }
    const before = format(stamp);
    const result = await change(stamp);
    if (format(stamp) !== before) await writeFileAtomic(file, format(stamp));
    return result;
  });
}

export async function skillHash(dir: string, version: string): Promise<string> {
  return sha256(`${version}\0${await hashDirectory(dir)}`);
}
