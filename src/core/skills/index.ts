export { type Skills, createSkills } from './create-skills.ts';
export { resolveDovrinSkillsDir } from './folders.ts';
export type { Gallery } from './gallery/client.ts';
export { type SkillStatus, readSkillStatus } from './install/installed.ts';
export { installSkillFromDir, removeSkillDir } from './install/swap.ts';
export { isValidSkillSlug } from './folders.ts';
