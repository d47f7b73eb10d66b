export { createSkills } from './create-skills.ts';
