import type { LocalSkillInstallResult, SkillRecord } from '#shared/skills/skills';

const MAX_NAMES = 3;

function namesOf(skills: { name: string }[]): string {
  const names = skills.slice(0, MAX_NAMES).map(({ name }) => `「${name}」`);
  return names.join('') + (skills.length > MAX_NAMES ? `等 ${skills.length} 个技能` : '');
}

/** Tells what an install from disk has added and replaced. `listed` are the skills that are installed now. */
export function installNotice(installed: LocalSkillInstallResult[], listed: readonly SkillRecord[] = []): string {
  const added = installed.filter(({ isUpdate }) => !isUpdate);
  const updated = installed.filter(({ isUpdate }) => isUpdate);
  // The new version takes over the switch of the old one.
  const off = updated.filter(({ slug }) => listed.some(({ id, enabled }) => id === slug && !enabled));
  // Without a recycle bin, Windows has asked the user whether to delete it for good.
  const place = updated.some(({ isOldTrashed }) => isOldTrashed) ? '，旧版可到回收站查找' : '';
  return [
    ...(added.length > 0 ? [`${namesOf(added)}已安装`] : []),
    ...(updated.length > 0 ? [`${namesOf(updated)}已更新，替换了原来的同名技能${place}`] : []),
    ...(off.length > 0 ? [`${namesOf(off)}仍是关闭的`] : []),
  ].join('；');
}
