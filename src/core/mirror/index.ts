export { createMirror } from './create-mirror.ts';
