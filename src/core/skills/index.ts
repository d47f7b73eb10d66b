export { type Skills, createSkills } from './create-skills.ts';
export { resolveDovrinSkillsDir } from './folders.ts';
export { type Gallery, GalleryClient } from './gallery/client.ts';
export { installSkillFromDir, removeSkillDir } from './install/swap.ts';
