export type { Platform, ProcessEntry } from './platform.ts';
export { createPlatform } from './platform/create.ts';
