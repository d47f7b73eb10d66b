import type { Conversation } from '#shared/chat/chat';
import { withTimeout } from '#shared/lib/async';
import type { StoreContext } from './context.ts';
import { passOn } from './unsaved-tabs.ts';
import { isUserSelectableWorkspace } from './workspace-choice.ts';

/** A folder on a network drive may take a long time to respond. */
const FOLDER_CHECK_TIMEOUT_MS = 2000;

const WORKSPACE_AVAILABILITY_TTL_MS = 60_000;

const NOTICE_MS = 10_000;

interface WorkspaceAvailability {
  missing: boolean;
  checkedAt: number;
}

export interface WorkspaceFoldersSlice {
  /** The last check of each workspace's folder, keyed by workspace id. */
  workspaceAvailability: Record<string, WorkspaceAvailability>;
  /**
   * Checks the folders of the projects in use that have no recent result or were missing: their drive may be back. Joins
   * a check that is running.
   */
  probeWorkspaceAvailability(): Promise<void>;
  /** Set when a question could not be sent, or a folder not be opened, because the folder is missing. */
  workspaceFolderMissing?: { name: string; workspaceId: string };
  forgetMissingFolder(workspaceId: string): void;
  /** Resolves to false if the folder is missing. */
  openWorkspaceFolder(workspaceId: string): Promise<boolean>;
  /** Opens the task's working directory. */
  openTaskFolder(task: Conversation): Promise<void>;
  /** Opens the root folder of tasks that have no workspace. */
  openDefaultFolder(): Promise<void>;
  recreateWorkspaceFolder(workspaceId: string): Promise<boolean>;
}

export function createWorkspaceFoldersSlice(context: StoreContext): WorkspaceFoldersSlice {
  const { zarn, get, set, user, showToast } = context;
  zarn.workspaces.onDefaultRootReplaced(({ from, to }) =>
    showToast(`默认文件夹「${from}」现在无法使用，新任务的文件放在「${to}」`, NOTICE_MS, { isNotice: true }),
  );
  const probe = user.own((): { running?: Promise<void> } => ({}));

  function dueWorkspaceIds(): string[] {
    const { conversations, selectedWorkspaceId, workspaces, workspaceAvailability } = get();
    const inUse = new Set([selectedWorkspaceId, ...conversations.map((row) => row.workspaceId)]);
    const isDue = (id: string) => {
      const { missing = true, checkedAt = 0 } = workspaceAvailability[id] ?? {};
      return missing || Date.now() - checkedAt >= WORKSPACE_AVAILABILITY_TTL_MS;
    };
    // The folder of a single task isn't shown.
    const projects = workspaces.filter(isUserSelectableWorkspace).map(({ id }) => id);
    return projects.filter((id) => inUse.has(id) && isDue(id));
  }

  async function probeFolders(ids: string[]): Promise<void> {
    if (ids.length === 0) return;
    const { signal } = user;
    const missing = new Set(await zarn.workspaces.findMissing(ids).catch(() => []));
    if (signal.aborted) return;
    const checkedAt = Date.now();
    const results = ids.map((id) => [id, { missing: missing.has(id), checkedAt }]);
    set(({ workspaceAvailability }) => ({
      workspaceAvailability: { ...workspaceAvailability, ...Object.fromEntries(results) },
    }));
  }

  function forgetMissingFolder(workspaceId: string): void {
    if (get().workspaceFolderMissing?.workspaceId === workspaceId) set({ workspaceFolderMissing: undefined });
  }

  async function openWorkspaceFolder(workspaceId: string): Promise<boolean> {
    const workspace = get().workspaces.find(({ id }) => id === workspaceId);
    if (!workspace) throw new Error('工作空间不存在');
    const exists = zarn.workspaces.pathExists(workspaceId).catch(() => true);
    // A check that fails or times out must not block the user.
    if (!(await withTimeout(exists, FOLDER_CHECK_TIMEOUT_MS, () => true))) {
      reportMissingFolder(context, workspaceId, '该工作空间');
      return false;
    }
    recordAvailability(context, workspaceId, false);
    await openFolder(workspace.hostPath);
    return true;
  }

  async function openDefaultFolder(): Promise<void> {
    await openFolder(await zarn.workspaces.getDefaultRoot(), '默认工作空间目录暂不可用');
  }

  /** Replaces the system's error message, which would not help the user. */
  async function openFolder(path: string, failure = '打开文件夹失败'): Promise<void> {
    await passOn(path, zarn.files.openPath).catch(() => {
      throw new Error(failure);
    });
  }

  return {
    workspaceAvailability: {},
    probeWorkspaceAvailability() {
      const state = probe();
      state.running ??= probeFolders(dueWorkspaceIds()).finally(() => (state.running = undefined));
      return state.running;
    },
    forgetMissingFolder,
    openWorkspaceFolder,
    openDefaultFolder,
    async openTaskFolder({ id, workspaceId = '' }) {
      if (get().workspaces.some((workspace) => workspace.id === workspaceId)) {
        await openWorkspaceFolder(workspaceId);
        return;
      }
      const folder = await zarn.workspaces.resolveConversationDirectory(id);
      const hostPath = folder.ok && folder.hostPath?.trim();
      await (hostPath ? openFolder(hostPath) : openDefaultFolder());
    },
    async recreateWorkspaceFolder(workspaceId) {
      const exists = await zarn.workspaces.ensureHostDir(workspaceId).catch(() => false);
      if (exists) {
        recordAvailability(context, workspaceId, false);
        forgetMissingFolder(workspaceId);
      }
      showToast(exists ? '工作空间目录已重新创建' : '重新创建目录失败，请检查路径或权限', 2200);
      return exists;
    },
  };
}

function recordAvailability({ set }: StoreContext, workspaceId: string, missing: boolean): void {
  set(({ workspaceAvailability }) => ({
    workspaceAvailability: { ...workspaceAvailability, [workspaceId]: { missing, checkedAt: Date.now() } },
  }));
}

/** Opens the dialog that asks the user what to do about the folder. */
export function reportMissingFolder(context: StoreContext, workspaceId: string, fallbackName: string): void {
  const workspace = context.get().workspaces.find(({ id }) => id === workspaceId);
  recordAvailability(context, workspaceId, true);
  context.set({ workspaceFolderMissing: { name: workspace?.name.trim() || fallbackName, workspaceId } });
}
