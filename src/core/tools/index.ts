export { type Tools, createTools } from './create-tools.ts';
