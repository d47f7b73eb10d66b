export interface Workspace {
  id: string;
  name: string;
  hostPath: string;
  /** The folder as the agent names it. */
  runtimePath: string;
  kind?: 'user' | 'cron' | 'default';
  /** Decides whether removing the workspace may delete its folder. */
  origin?: 'app-created' | 'user-registered';
}

export const WORKSPACE_AGENT_ID_PREFIX = 'ws-';
export const CRON_WORKSPACE_NAME_PREFIX = '定时任务-';
export const DEFAULT_TASK_WORKSPACE_NAME = '不选择工作空间';
