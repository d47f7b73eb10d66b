import type { SkillDepsState, SkillRecord } from '#shared/skills/skills';
import { useBridgeValue } from '../bridge/use-bridge-value.ts';
import { zarn } from '../bridge/zarn.ts';
import { Button } from '../ui/button.tsx';
import { CardError } from '../ui/page/catalog.tsx';

export const DEPENDENCIES_FAILED = '依赖安装失败，可能无法使用';

const folderOf = ({ slug, name }: SkillRecord) => slug ?? name;

/** Returns a function that tells how far the installation of a skill's packages is. */
export function useDependencyStatus(): (skill: SkillRecord | undefined) => SkillDepsState['status'] | undefined {
  const states = useBridgeValue(zarn.skills.getDependencyStates, zarn.skills.onDependencyStatesChanged);
  return (skill) => skill && states?.[folderOf(skill)]?.status;
}

export function DependencyFailure({ skill, title }: { skill: SkillRecord; title: string }) {
  return (
    <>
      <CardError text={DEPENDENCIES_FAILED} />
      <Button
        small
        aria-label={`重试安装 ${title} 的依赖`}
        onClick={() => void zarn.skills.retryDependencies(folderOf(skill))}
      >
        重试
      </Button>
    </>
  );
}
