import { join } from 'node:path';
import { writeFileAtomic } from '#core/base';
import { type Fields, fieldsOf } from '#shared/lib/fields';
import { readJson } from '../folders.ts';

const SKILL_DEPS_STAMP_FILE = 'skill-deps.json';

export interface PythonRecord {
  /** These describe the last successful install, and are empty before the first. */
  unionHash: string;
  pythonVersion: string;
  okAt: string;
  basePython?: string;
  installTarget?: 'venv' | 'py-site';
  /** These describe the failures since then. */
  failCount: number;
  attemptedAt?: string;
  lastError?: string;
}

/** What has been installed for a user's skills. */
export interface SkillDepsStamp {
  /** By slug: `{ node: { lockHash, okAt } }`. */
  skills: Fields;
  pyVenv?: PythonRecord;
}

export async function readDepsStamp(userRoot: string): Promise<SkillDepsStamp> {
  const { skills, pyVenv } = fieldsOf(await readJson(join(userRoot, SKILL_DEPS_STAMP_FILE)));
  const hasPython = typeof fieldsOf(pyVenv).unionHash === 'string';
  return { skills: fieldsOf(skills), ...(hasPython && { pyVenv: pyVenv as PythonRecord }) };
}

export function writeDepsStamp(userRoot: string, stamp: SkillDepsStamp): Promise<void> {
  return writeFileAtomic(join(userRoot, SKILL_DEPS_STAMP_FILE), JSON.stringify(stamp, null, 2));
}
