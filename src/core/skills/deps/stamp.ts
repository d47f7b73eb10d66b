import { join } from 'node:path';
import { StateFile } from '#core/base';
import { type Fields, fieldsOf, isFields } from '#shared/lib/fields';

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

const FORMAT = {
  initial: (): SkillDepsStamp => ({ skills: {} }),
  parse(json: unknown): SkillDepsStamp | undefined {
    if (!isFields(json)) return undefined;
    const { skills, pyVenv } = json;
    const hasPython = typeof fieldsOf(pyVenv).unionHash === 'string';
    return { skills: fieldsOf(skills), ...(hasPython && { pyVenv: pyVenv as PythonRecord }) };
  },
};

/** Open it for each operation. */
export function openDepsStamp(userRoot: string): StateFile<SkillDepsStamp> {
  return new StateFile(join(userRoot, SKILL_DEPS_STAMP_FILE), FORMAT);
}
