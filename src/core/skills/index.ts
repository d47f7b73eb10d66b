export { type Skills, createSkills } from './create-skills.ts';
export { isValidSkillSlug, resolveDovrinSkillsDir } from './folders.ts';
export type { Gallery } from './gallery/client.ts';
export { type SkillStatus, readSkillStatus } from './install/installed.ts';
export { installSkillFromDir, removeSkillDir } from './install/swap.ts';
