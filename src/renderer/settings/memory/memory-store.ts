/*
 * Holds the state of the memory settings and runs the requests that read, switch, reset and edit
 * the memory. Each action goes through a wrapper that ends it quietly when the user changes, and
 * each request through a helper that returns failures as values. Counters let a refresh notice
 * that its answer has been overtaken. Confirmed values are also written to a snapshot, from which
 * the store is seeded before the memory has answered. A write with an unknown outcome is followed
 * by a read, so that the page shows the real state.
 */
import { create } from 'zustand';
import type { ZarnApi } from '#shared/bridge/contract';
import { errorMessage } from '#shared/lib/errors';
import { fieldsOf } from '#shared/lib/fields';
import { withoutTagCharacters } from '#shared/lib/visible-text';
import type { MessageKey } from '../../preferences/dict.ts';
import { type PageStorage, readStored, writeStored } from '../../store/page-storage.ts';
import type { UserSwitch } from '../../store/user-switch.ts';
import {
  memoryErrorCode,
  memoryNativeStatus,
  memoryOutcomeUnknown,
  memoryToastText,
  type Translate,
} from './memory-errors.ts';

const SNAPSHOT_KEY = 'zarn.memory-snapshot';
const SUCCESS_TOAST_MS = 1800;
const FAILURE_TOAST_MS = 2400;

interface MemoryData {
  /** The switch as shown. Undefined while its state is unknown. */
  enabled?: boolean;
  /** The last value that the memory confirmed. */
  latestEnabled?: boolean;
  content: string;
  /** When the user's edit produced `content`, if it did. */
  editedAt?: number;
  loading: boolean;
  /** The last attempt to read `content` failed. */
  isUnread: boolean;
  toggling: boolean;
  /** It goes on when the page is closed. */
  activeRun?: 'reset' | 'edit';
  editing: boolean;
  /**
   * Emptied when an edit is sent and put back if it was not stored or its outcome is unknown.
   */
  draft: string;
}

interface MemoryState extends MemoryData {
  refreshMemory(): Promise<void>;
  toggleMemory(): Promise<void>;
  resetMemory(): Promise<void>;
  sendEdit(): Promise<void>;
  setEditing(editing: boolean): void;
  setDraft(draft: string): void;
}

interface MemoryStoreDeps {
  memory: ZarnApi['memory'];
  storage: PageStorage;
  userSwitch: UserSwitch;
  showToast(message: string, durationMs: number): void;
  t: Translate;
}

/**
 * Names the optional fields too: setState merges, so a field left out here would keep the previous
 * user's value after a reset.
 */
const INITIAL: MemoryData = {
  enabled: undefined,
  latestEnabled: undefined,
  content: '',
  editedAt: undefined,
  loading: false,
  isUnread: false,
  toggling: false,
  activeRun: undefined,
  editing: false,
  draft: '',
};

/**
 * Forces callers to check `ok` before they use the value.
 */
type Outcome<T> = { ok: true; value: T } | { ok: false; error: unknown };

export function createMemoryStore({ memory, storage, userSwitch, showToast, t }: MemoryStoreDeps) {
  const store = create<MemoryState>()(() => ({
    ...INITIAL,
    refreshMemory: () => untilUserChange(refreshMemory),
    toggleMemory: () => untilUserChange(toggleMemory),
    resetMemory: () => untilUserChange(resetMemory),
    sendEdit: () => untilUserChange(sendEdit),
    setEditing: (editing) => set({ editing }),
    setDraft: (draft) => set({ draft }),
  }));
  const get = (): MemoryData => store.getState();
  const set = (changes: Partial<MemoryData>): void => store.setState(changes);
  // Count the starts of each operation. A refresh compares them before and after its requests to
  // see what happened in between. A reset raises `refreshes` too, which discards the answers of a
  // refresh under way.
  let refreshes = 0;
  let toggles = 0;
  let runs = 0;

  const announce = (key: MessageKey) => showToast(t(key), SUCCESS_TOAST_MS);
  const warn = (key: MessageKey) => showToast(t(key), FAILURE_TOAST_MS);
  const reportFailure = (error: unknown) => showToast(memoryToastText(error, t), FAILURE_TOAST_MS);
  const toggledKey = (enabled: boolean) => (enabled ? 'memory.toast.toggleOn' : 'memory.toast.toggleOff');

  /** Throws if the user changes before the request settles, which ends the operation without a trace. */
  async function attempt<T>(request: Promise<T>): Promise<Outcome<T>> {
    // Taken before the wait, so that it belongs to the user who made the request.
    const { signal } = userSwitch.user;
    // Never rejects, so the check for a changed user comes before success and failure alike.
    const [result] = await Promise.allSettled([request]);
    signal.throwIfAborted();
    if (result.status === 'fulfilled') return { ok: true, value: result.value };
    console.warn('[memory-ui]', memoryErrorCode(result.reason), errorMessage(result.reason));
    return { ok: false, error: result.reason };
  }

  async function untilUserChange(operation: () => Promise<void>): Promise<void> {
    const { signal } = userSwitch.user;
    await operation().catch((error: unknown) => {
      // Only errors after a user change are dropped; others still reach the caller.
      if (!signal.aborted) throw error;
    });
  }

  // Stores `latestEnabled` rather than `enabled`, so that a switch still being saved does not end
  // up in the snapshot as confirmed.
  function remember(changes: Partial<MemoryData>): void {
    set(changes);
    const { latestEnabled, content, editedAt } = get();
    writeStored(storage, SNAPSHOT_KEY, { enabled: latestEnabled, userMd: content, editedAt });
  }

  // Checks each field by itself, because the stored value may be absent or incomplete.
  function seedFromSnapshot(): void {
    const { enabled, userMd, editedAt } = fieldsOf(readStored(storage, SNAPSHOT_KEY));
    if (typeof enabled === 'boolean') set({ enabled, latestEnabled: enabled });
    if (typeof userMd === 'string') set({ content: userMd });
    if (typeof editedAt === 'number') set({ editedAt });
  }

  const applyServerEnabled = (enabled: boolean) => remember({ enabled, latestEnabled: enabled });

  // Unchanged text keeps its edit time. Changed text takes the given one, or none if the change
  // did not come from an edit here.
  function applyMemoryContent(content = '', editedAt?: number): void {
    if (content !== get().content) remember({ content, editedAt });
  }

  async function rereadProfile(editedAt?: number): Promise<void> {
    const profile = await attempt(memory.getProfile());
    set({ isUnread: !profile.ok });
    if (profile.ok) applyMemoryContent(profile.value.payload.userMd, editedAt);
  }

  async function refreshMemory(): Promise<void> {
    const refresh = ++refreshes;
    const before = { toggles, runs, toggling: get().toggling };
    set({ loading: true });
    const [settings, profile] = await Promise.all([
      attempt(memory.getSettings()),
      get().activeRun ? undefined : attempt(memory.getProfile()),
    ]);
    // Must come before the next check: a reset outdates this refresh without starting another, and
    // `loading` would stay set.
    set({ loading: false, ...(profile && { isUnread: !profile.ok }) });
    if (refresh !== refreshes) return;
    // True if a switch was being saved at the start or began since. With `toggles` at 0 before and
    // 1 now, the settings read may predate the switch and are ignored.
    const isSwitching = before.toggling || toggles !== before.toggles;
    if (settings.ok && !isSwitching) applyServerEnabled(settings.value.enabled);
    // An edit that began in the meantime reads a newer text.
    if (profile?.ok && runs === before.runs) applyMemoryContent(profile.value.payload.userMd);
    // At most one toast per refresh: if both requests fail, only the settings error can be
    // reported.
    if (!settings.ok) {
      if (!isSwitching) reportFailure(settings.error);
    } else if (profile && !profile.ok) reportFailure(profile.error);
  }

  async function toggleMemory(): Promise<void> {
    if (get().toggling) return;
    // An unknown state counts as off, so the first click switches on.
    const wanted = get().enabled !== true;
    toggles++;
    // Shows the wanted position before it is saved. Switching off also closes the editor.
    set({ toggling: true, enabled: wanted, editing: wanted && get().editing });
    const saved = await attempt(memory.setSettings(wanted));
    if (saved.ok) {
      // The memory's answer counts, even if it differs from the wanted value.
      applyServerEnabled(saved.value.enabled);
      announce(toggledKey(saved.value.enabled));
    } else if (memoryOutcomeUnknown(saved.error)) {
      await verifyToggle(wanted, saved.error);
    } else {
      // Back to the last confirmed value, which may be undefined.
      set({ enabled: get().latestEnabled });
      reportFailure(saved.error);
    }
    set({ toggling: false });
  }

  // Asks the memory which state it is in after an unclear save. If that matches the wanted one,
  // the save worked despite the error; otherwise the original error is reported.
  async function verifyToggle(wanted: boolean, error: unknown): Promise<void> {
    const settings = await attempt(memory.getSettings());
    if (!settings.ok) {
      set({ enabled: undefined });
      return warn('memory.error.outcomeUnknown');
    }
    applyServerEnabled(settings.value.enabled);
    if (settings.value.enabled === wanted) warn(toggledKey(wanted));
    else reportFailure(error);
  }

  /** A write that may have succeeded is not called a failure, or the user would send it a second time. */
  async function reportFailedWrite(error: unknown): Promise<void> {
    // A native status counts as a definite answer, even with a code whose outcome is otherwise
    // unknown.
    if (!memoryOutcomeUnknown(error) || memoryNativeStatus(error) !== undefined) return reportFailure(error);
    await rereadProfile();
    warn('memory.error.outcomeUnknown');
  }

  async function resetMemory(): Promise<void> {
    if (get().activeRun) return;
    refreshes++;
    set({ activeRun: 'reset' });
    const reset = await attempt(memory.resetProfile());
    if (reset.ok) {
      // Empties the text before reading it again, so that the old one is gone even if that read
      // fails.
      applyMemoryContent('');
      set({ draft: '', editing: false });
      await rereadProfile();
      announce('memory.toast.reset');
    } else await reportFailedWrite(reset.error);
    set({ activeRun: undefined });
  }

  async function sendEdit(): Promise<void> {
    // Keeps the draft in a local variable, since the state is cleared below and a failure must
    // restore it.
    const { activeRun, draft } = get();
    if (activeRun || !draft.trim()) return;
    // Lets a refresh already under way see that its profile may be older than this edit.
    runs++;
    set({ activeRun: 'edit', draft: '' });
    announce('memory.toast.saving');
    const edit = await attempt(memory.modifyProfile({ instruction: withoutTagCharacters(draft).trim() }));
    if (!edit.ok || !edit.value.storeCompleted) {
      set({ draft });
      if (edit.ok) warn('memory.error.storeFailed');
      else await reportFailedWrite(edit.error);
    } else if (edit.value.triggerCompleted) {
      // The time is recorded only if the text that comes back differs.
      await rereadProfile(Date.now());
      set({ editing: false });
      announce('memory.toast.edited');
    } else {
      // The instruction is stored, so the draft stays empty; bringing it back would invite a
      // second send.
      set({ editing: false });
      warn('memory.error.triggerFailed');
    }
    set({ activeRun: undefined });
  }

  // On a user change this clears the state and names the snapshot key as belonging to the user.
  userSwitch.register({ storageKeys: [SNAPSHOT_KEY], reset: () => set(INITIAL), init: seedFromSnapshot });
  return store;
}
