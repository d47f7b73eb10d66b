import { existsSync } from 'node:fs';
import { formatError } from '#core/base';
import { resolveDovrinSkillsDir } from '#core/skills';
import type { ServiceContext } from '../context.ts';
import { removeSyncedSkills } from './remove.ts';
import { installBundledSkills, syncSkills } from './sync.ts';
import { tombstoneOwnedSkills } from './user-deletions.ts';

/** Tools are installed per machine and skills per user, so each user who signs in gets the skills. Never rejects. */
export async function resyncSkills(context: ServiceContext): Promise<void> {
  const { userRoot } = context;
  for (const { definition, spec } of context.rows()) {
    try {
      if (definition.retired) {
        await tombstoneOwnedSkills(context, spec, userRoot);
        await removeSyncedSkills(context, spec, resolveDovrinSkillsDir(userRoot));
      } else if (existsSync(context.exePath(spec))) {
        await syncSkills(context, spec, userRoot);
        await installBundledSkills(context, spec, userRoot);
      }
    } catch (error) {
      context.log.warn(`[connector] 切换用户后重同步 ${spec.id} 技能失败: ${formatError(error)}`);
    }
  }
}
