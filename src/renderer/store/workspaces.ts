/*
 * Keeps the window's workspaces and the selection among them in step with the core. A refresh
 * reads the list, merges in what the user changed meanwhile, and replaces a selection that is no
 * longer listed. Changes to the selection go through `choose`, which updates the state and the
 * storage together. A removal goes to the core first, and only when that has succeeded does the
 * local state change and the deletion of the tasks start. Results that arrive after the user has
 * switched are dropped.
 */
import { WORKSPACE_LIST_CORRUPT, type Workspace } from '#shared/files/workspace';
import { singleFlight, throwTimeout, withTimeout } from '#shared/lib/async';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { isRunActive } from '../chat-model/run.ts';
import type { StoreContext } from './context.ts';
import { keepUnchangedRows } from './conversation-rows.ts';
import { without } from './records.ts';
import {
  isUserSelectableWorkspace,
  preferredWorkspace,
  readWorkspaceChoice,
  sortWorkspaces,
  type WorkspaceChoice,
  writeWorkspaceChoice,
} from './workspace-choice.ts';

/**
 * When this has passed, the core may still be working on the removal, so `unregister` asks for the
 * list before it reports a failure.
 */
const REMOVE_TIMEOUT_MS = 15_000;
/** Long enough to read the path of the backup. */
const CORRUPT_TOAST_MS = 10_000;

export interface WorkspacesSlice extends WorkspaceChoice {
  /** Most recently used first. */
  workspaces: Workspace[];
  /**
   * While false, a refresh takes the selection and the recent ids from storage instead of the
   * state.
   */
  workspacesLoaded: boolean;
  workspaceLoading: boolean;
  workspaceError: string;
  /** Never rejects. On failure the list is kept and `workspaceError` is set. */
  refreshWorkspaces(): Promise<void>;
  /** Selecting a workspace while in the cloud switches back to this computer. */
  setWorkspace(workspaceId: string | undefined): void;
  /** With a task open and no valid selection, selects the most recently used workspace. */
  ensureLocalWorkspaceSelected(): void;
  /**
   * Selects the new workspace. On failure it rejects with the same text that it puts in
   * `workspaceError`.
   */
  createWorkspace(name: string, hostPath?: string): Promise<Workspace>;
  /** Removes the workspace from the list and deletes its tasks. */
  removeWorkspace(workspaceId: string): Promise<void>;
}

export function createWorkspacesSlice({
  zarn,
  storage,
  get,
  set,
  user,
  bindings,
  showToast,
}: StoreContext): WorkspacesSlice {
  const refresh = user.own(() => singleFlight(readWorkspaces));

  async function readWorkspaces(): Promise<void> {
    // Taken before the first await, so that the later checks concern the user who started this
    // read, even if another has signed in since.
    const { signal } = user;
    set({ workspaceLoading: true });
    try {
      // Serves as a snapshot, because changes to the list replace the array and do not modify it.
      const before = get().workspaces;
      const read = await zarn.workspaces.list();
      if (signal.aborted) return;
      const listed = withChangesSince(before, get().workspaces, read);
      // The core may list no workspaces while the cloud is active.
      if (listed.length === 0 && get().environment === '云端' && get().workspaces.length > 0) return;
      // Read after the await, so that a choice made while the list was loading is kept.
      const { selectedWorkspaceId, recentWorkspaceIds } = get().workspacesLoaded ? get() : readWorkspaceChoice(storage);
      const workspaces = keepUnchangedRows(get().workspaces, sortWorkspaces(listed, recentWorkspaceIds));
      set({ workspaces, workspacesLoaded: true, workspaceError: '', selectedWorkspaceId, recentWorkspaceIds });
      // `isListed` and `replaceSelection` look at the state, so the new list has to be set first.
      if (selectedWorkspaceId && !isListed(selectedWorkspaceId)) replaceSelection();
    } catch (error) {
      if (signal.aborted) return;
      set({ workspaceError: errorMessage(error) || '工作空间列表加载失败' });
      if (errorCode(error) !== WORKSPACE_LIST_CORRUPT) return;
      showToast(errorMessage(error), CORRUPT_TOAST_MS);
      // Reads again directly. Going through the single-flight refresh would mean waiting for the
      // read that is still running here.
      await readWorkspaces();
    } finally {
      // After a switch the flag belongs to the next user, whose own read may be running.
      if (!signal.aborted) set({ workspaceLoading: false });
    }
  }

  const isListed = (workspaceId: string) => get().workspaces.some(({ id }) => id === workspaceId);

  // Looks the name up in the current list, so a new workspace must be in the state before it is
  // chosen. The name is set even when undefined, which clears the previous one.
  function choose(chosen: Omit<WorkspaceChoice, 'selectedWorkspaceName'>): void {
    const selected = get().workspaces.find(({ id }) => id === chosen.selectedWorkspaceId);
    const isOffered = selected && isUserSelectableWorkspace(selected);
    const choice = { ...chosen, selectedWorkspaceName: isOffered ? selected.name : undefined };
    set(choice);
    writeWorkspaceChoice(storage, choice);
  }

  /** With a task open, selects the most recently used workspace. Otherwise clears the selection. */
  function replaceSelection(): void {
    // In the cloud the selection is cleared even with a task open. The recent ids are passed on
    // unchanged, since a fallback does not count as a use.
    const { activeConversationId, recentWorkspaceIds, environment } = get();
    const successor = activeConversationId && environment === '本地' ? preferredWorkspace(get()) : undefined;
    choose({ selectedWorkspaceId: successor?.id, recentWorkspaceIds });
  }

  function setWorkspace(workspaceId: string | undefined): void {
    const { selectedWorkspaceId, recentWorkspaceIds, workspaces } = get();
    const workspace = workspaces.find(({ id }) => id === workspaceId);
    // Must come before the return below: picking the workspace that is already selected still has
    // to leave the cloud.
    if (workspace && get().environment === '云端') void get().setEnvironment('本地');
    if (workspaceId === selectedWorkspaceId || (workspaceId && !workspace)) return;
    const isOffered = workspace && isUserSelectableWorkspace(workspace);
    // With 乙, 甲 as recent ids, choosing 甲 gives 甲, 乙. A workspace created for a single task leaves
    // the order alone.
    const others = recentWorkspaceIds.filter((id) => id !== workspaceId);
    choose({
      selectedWorkspaceId: workspaceId,
      recentWorkspaceIds: isOffered ? [workspace.id, ...others] : recentWorkspaceIds,
    });
  }

  async function createWorkspace(name: string, hostPath?: string): Promise<Workspace> {
    set({ workspaceError: '' });
    try {
      const workspace = await zarn.workspaces.create(name, hostPath);
      // The new workspace has to be listed before `setWorkspace`, which ignores unknown ids. A
      // refresh may have added it already, so a row with its id is dropped first.
      set(({ workspaces }) => ({ workspaces: [workspace, ...workspaces.filter(({ id }) => id !== workspace.id)] }));
      setWorkspace(workspace.id);
      return workspace;
    } catch (error) {
      const workspaceError = friendlyIpcErrorMessage(error, '工作空间创建失败');
      set({ workspaceError });
      // Keeps the code, so that callers can still tell errors apart after the message has been
      // replaced.
      throw Object.assign(new Error(workspaceError, { cause: error }), { code: errorCode(error) });
    }
  }

  async function removeWorkspace(workspaceId: string): Promise<void> {
    const { conversations, runs, activeConversationId, selectedWorkspaceId } = get();
    // The open task also counts if the workspace is merely selected, because its row may not name
    // that workspace.
    const isInUse = conversations.some(
      (row) =>
        isRunActive(runs[row.id]) &&
        (row.workspaceId === workspaceId || (row.id === activeConversationId && workspaceId === selectedWorkspaceId)),
    );
    if (isInUse) throw new Error('该工作空间有任务正在运行，请等待任务结束后再删除');

    const isCleaningUp = await unregister(workspaceId);
    // Read again, because tasks and selection may have changed while the core was removing the
    // workspace.
    const state = get();
    const tasks = state.conversations.filter((row) => row.workspaceId === workspaceId).map(({ id }) => id);
    set({
      workspaces: state.workspaces.filter(({ id }) => id !== workspaceId),
      workspaceAvailability: without(state.workspaceAvailability, workspaceId),
      conversations: state.conversations.filter((row) => row.workspaceId !== workspaceId),
    });
    const boundIds = bindings().find((binding) => binding.workspaceId === workspaceId);
    bindings().bindAll(boundIds.map((id) => [id, { workspaceId: undefined }]));
    state.forgetMissingFolder(workspaceId);
    for (const id of tasks) state.clearActiveConversation(id);
    const recentWorkspaceIds = state.recentWorkspaceIds.filter((id) => id !== workspaceId);
    choose({ selectedWorkspaceId: state.selectedWorkspaceId, recentWorkspaceIds });
    // Comes after the tasks were closed and the recent ids shortened, because `replaceSelection`
    // reads both from the state. If the open task was among those removed, the selection ends up
    // empty.
    if (state.selectedWorkspaceId === workspaceId) replaceSelection();
    if (isCleaningUp) showToast('已从列表移除，任务清理仍在后台进行', 2400);
    // The refresh restores any task that could not be deleted.
    const deletion = state.deleteConversations(tasks).catch(() => undefined);
    // Not awaited, so the caller continues before the tasks are deleted. The catch above lets the
    // refresh run after a failure too.
    void deletion.then(() => state.refreshConversations());
  }

  /** Resolves to true if the removal timed out but the core no longer lists the workspace. */
  async function unregister(workspaceId: string): Promise<boolean> {
    try {
      await withTimeout(zarn.workspaces.remove(workspaceId), REMOVE_TIMEOUT_MS, throwTimeout('超时'));
      return false;
    } catch (error) {
      // Outcomes are told apart by the text. A workspace that is already gone counts as removed,
      // and a timeout reported by the core is treated like the one set here.
      const text = errorMessage(error);
      if (text.includes('不存在或已移除')) return false;
      if (!text.includes('超时')) throw new Error('移除失败：该工作空间可能正在被任务占用，请先结束任务后重试');
      const listed = await zarn.workspaces.list().catch(() => undefined);
      // If the list cannot be read either, the removal is unconfirmed and is reported as a
      // timeout.
      if (listed && !listed.some(({ id }) => id === workspaceId)) return true;
      throw new Error('移除超时：该工作空间可能正在被任务占用，请稍后重试');
    }
  }

  return {
    workspaces: [],
    workspacesLoaded: false,
    workspaceLoading: false,
    workspaceError: '',
    recentWorkspaceIds: [],
    // The first call fetches the function held for the user, the second runs it.
    refreshWorkspaces: () => refresh()(),
    setWorkspace,
    ensureLocalWorkspaceSelected() {
      const { activeConversationId, selectedWorkspaceId = '', workspacesLoaded } = get();
      // An unset selection counts as not listed. Before the first list has arrived nothing can be
      // judged, so the selection stays.
      if (activeConversationId && workspacesLoaded && !isListed(selectedWorkspaceId)) replaceSelection();
    },
    createWorkspace,
    removeWorkspace,
  };
}

/** A list that was requested before the user created or removed a workspace must not undo that. */
function withChangesSince(before: Workspace[], current: Workspace[], listed: Workspace[]): Workspace[] {
  if (before === current) return listed;
  const idsOf = (workspaces: Workspace[]) => new Set(workspaces.map(({ id }) => id));
  const [beforeIds, currentIds, listedIds] = [idsOf(before), idsOf(current), idsOf(listed)];
  // If a, b became c, a during the read and the core lists a, b, d, the result is a, d, c: b stays
  // removed and c stays added. The caller sorts afterwards.
  return [
    ...listed.filter(({ id }) => currentIds.has(id) || !beforeIds.has(id)),
    ...current.filter(({ id }) => !beforeIds.has(id) && !listedIds.has(id)),
  ];
}
