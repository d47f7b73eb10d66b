export { createUpdates } from './create-updates.ts';
