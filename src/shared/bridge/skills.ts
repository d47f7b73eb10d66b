import type { SkillDetail, SkillRecord } from '../skills/skills.ts';
import { operation } from './define.ts';

export const skills = {
  /** Returns an empty list while the agent is unreachable. */
  list: operation<() => Promise<SkillRecord[]>>(),
  getDetail: operation<(skillId: string) => Promise<SkillDetail>>(),
  install: operation<(slug: string) => Promise<SkillRecord>>(),
  uninstall: operation<(skillId: string) => Promise<void>>(),
  setEnabled: operation<(skillId: string, enabled: boolean) => Promise<void>>(),
};
