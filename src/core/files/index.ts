export { createFiles } from './create-files.ts';
export { requireWorkspaceRoot } from './workspace-root.ts';
