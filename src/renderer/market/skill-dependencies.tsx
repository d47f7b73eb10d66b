import type { SkillDepsState, SkillRecord } from '#shared/skills/skills';
import { useBridgeValue } from '../bridge/use-bridge-value.ts';
import { zarn } from '../bridge/zarn.ts';
import { showToast } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { CardError } from '../ui/page/catalog.tsx';

export const DEPENDENCIES_FAILED = '依赖安装失败，可能无法使用';

/** Returns why the skill may not work, if there is a reason. */
export function unreadyText({ ready, missing }: SkillRecord): string | undefined {
  if (missing) return `缺少 ${missing.join('、')}`;
  return ready ? undefined : '暂不可用';
}

/** Returns a function that tells how far the installation of a skill's packages is. */
export function useDependencyStatus(): (skill: SkillRecord | undefined) => SkillDepsState['status'] | undefined {
  const states = useBridgeValue(zarn.skills.getDependencyStates, zarn.skills.onDependencyStatesChanged);
  return (skill) => skill && states?.[skill.id]?.status;
}

/** Tells the user if the packages of a skill that they have just installed can't be installed, wherever they are then. */
export function reportFailedDependencies(slug: string, title: string): void {
  let isOver = false;
  function follow(states: Record<string, SkillDepsState>): void {
    const status = states[slug]?.status;
    if (isOver || status === 'installing') return;
    isOver = true;
    unsubscribe();
    if (status === 'failed') showToast(`「${title}」已安装，但${DEPENDENCIES_FAILED}`, 6000);
  }
  const unsubscribe = zarn.skills.onDependencyStatesChanged(follow);
  // It may have failed before the installation was reported.
  zarn.skills.getDependencyStates().then(follow, () => undefined);
}

export function DependencyFailure({ skill, title }: { skill: SkillRecord; title: string }) {
  return (
    <>
      <CardError text={DEPENDENCIES_FAILED} />
      <Button
        small
        aria-label={`重试安装 ${title} 的依赖`}
        onClick={() => void zarn.skills.retryDependencies(skill.id)}
      >
        重试
      </Button>
    </>
  );
}
