export { createFolders } from './folders.ts';
export { requireWorkspaceRoot } from './workspace-root.ts';
