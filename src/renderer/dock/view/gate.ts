import type { DockWorkspace } from '../pane.ts';

const NEEDS_WORKSPACE = ['project-files', 'git', 'terminal'];

/** Returns why the plug-in can't be opened now, if it can't. */
export function evaluateDockGate(pluginId: string, { workspace }: { workspace: DockWorkspace }): string | undefined {
  if (!NEEDS_WORKSPACE.includes(pluginId)) return undefined;
  return workspace.loading ? '正在检查项目目录…' : workspace.unavailableReason;
}
