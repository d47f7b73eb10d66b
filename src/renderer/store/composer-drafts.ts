import type { NamedPath } from '#shared/bridge/files';
import { type ElementPayload, isDockElementContextPayload, isWebElementContextPayload } from '#shared/chat/elements';
import { cloudAttachmentPath, cloudFileIdOf, isCloudAttachmentPath } from '../chat-model/cloud-attachment-path.ts';
import {
  type Chip,
  type ComposerDraft,
  EMPTY_DRAFT,
  fileKey,
  filesOf,
  isDraftEmpty,
  joinDrafts,
  MAX_CHAT_ATTACHMENT_FILES,
  uniqueBy,
  withChipsAtEnd,
  withElements,
  withPrompt,
  withSettledUploads,
  localFilesOf,
} from '../chat-model/composer-draft.ts';
import type { StoreContext } from './context.ts';
import { without } from './records.ts';

interface PendingSkillInvoke {
  names: string[];
  query?: string;
}

/** `key` is always a `composerDraftKey`. A composer that is open shows every change at once. */
export interface ComposerDraftsSlice {
  composerDrafts: Record<string, ComposerDraft>;
  /** Text that the next open composer takes over, once. */
  composerPrefill?: string;
  /** Skills that the next open composer takes over, once. */
  pendingSkillInvoke?: PendingSkillInvoke;
  setComposerPrefill(text: string | undefined): void;
  setPendingSkillInvoke(request: PendingSkillInvoke | undefined): void;
  /** Applies the change, then starts the upload of every file that has no upload state. */
  updateComposerDraft(key: string, change: (draft: ComposerDraft) => ComposerDraft): void;
  /** Adds what another page offers. It leaves the user's own text and attachments alone. */
  addComposerPrompt(key: string, prompt: string, skills?: string[]): void;
  clearComposerAfterSend(key: string): void;
  /** Puts the draft of one key in front of another's. */
  moveComposerDraft(from: string, to: string): void;
  /** Attaches and uploads the files. Their chips go to the end, unless `insert` places them. */
  addLocalFiles(key: string, files: NamedPath[], insert?: (chips: Chip[]) => void): void;
  /** Attaches an element picked in the browser or in a dock pane. */
  addComposerElement(key: string, element: ElementPayload): void;
  /** Takes skills that were uninstalled out of all drafts. */
  dropSkillChips(names: readonly string[]): void;
  /** Puts another drive file in the place of one in all drafts, once it has the user's version. */
  replaceDriveFile(id: string, file: { id: string; name: string }): void;
  /** Sets or removes the category chip. The chip is also gone from the draft when the user deletes it. */
  setComposerCategory(key: string, category: { name: string; iconUrl?: string } | undefined): void;
}

const NEW_TASK_KEY = 'new-task';
const FOLLOW_UP_KEY = `${NEW_TASK_KEY}:follow-up:`;

/** A draft has a key of its own while its task is being created, so that the next one can be written. */
export const startingDraftKey = () => `${NEW_TASK_KEY}:${crypto.randomUUID()}`;
/** What the user sends to that task meanwhile. */
export const followUpDraftKey = () => `${FOLLOW_UP_KEY}${crypto.randomUUID()}`;
export const isFollowUpDraftKey = (key: string) => key.startsWith(FOLLOW_UP_KEY);
export const isStartingDraftKey = (key: string) => key.startsWith(`${NEW_TASK_KEY}:`);

/** Pass undefined for the composer of a new task. */
export function composerDraftKey(conversationId: string | undefined): string {
  return conversationId ?? NEW_TASK_KEY;
}

export function createComposerDraftsSlice(context: StoreContext): ComposerDraftsSlice {
  const { get, set, user, saveUnsentTexts, showToast } = context;
  const draftOf = (key: string) => get().composerDrafts[key] ?? EMPTY_DRAFT;

  function updateComposerDraft(key: string, change: (draft: ComposerDraft) => ComposerDraft): void {
    const changed = change(draftOf(key));
    const files = localFilesOf(changed);
    const stateOf = (path: string) => changed.uploadStates[fileKey(path)];
    const toUpload = files.filter(({ path }) => !stateOf(path));
    const isInStep = toUpload.length === 0 && files.length === Object.keys(changed.uploadStates).length;
    // Keeps the identity of the states while the user types, so that the chips are not redrawn.
    const uploadStates = isInStep
      ? changed.uploadStates
      : Object.fromEntries(files.map(({ path }) => [fileKey(path), stateOf(path) ?? { status: 'uploading' as const }]));
    set(({ composerDrafts }) => ({
      composerDrafts:
        isDraftEmpty(changed) && changed.chips.length === 0
          ? without(composerDrafts, key)
          : { ...composerDrafts, [key]: { ...changed, uploadStates } },
    }));
    saveUnsentTexts();
    for (const { path } of toUpload) void upload(key, path);
  }

  async function upload(key: string, path: string): Promise<void> {
    const { signal } = user;
    const state = await get().startUpload(path, key === NEW_TASK_KEY || isStartingDraftKey(key) ? undefined : key);
    // The chip may have been removed or sent in the meantime.
    if (signal.aborted || draftOf(key).uploadStates[fileKey(path)]?.status !== 'uploading') return;
    updateComposerDraft(key, (draft) => ({
      ...draft,
      uploadStates: { ...draft.uploadStates, [fileKey(path)]: state },
    }));
  }

  return {
    composerDrafts: {},
    composerPrefill: undefined,
    pendingSkillInvoke: undefined,
    setComposerPrefill: (composerPrefill) => set({ composerPrefill }),
    setPendingSkillInvoke: (pendingSkillInvoke) => set({ pendingSkillInvoke }),
    updateComposerDraft,
    addComposerPrompt: (key, prompt, skills) => updateComposerDraft(key, (draft) => withPrompt(draft, prompt, skills)),
    clearComposerAfterSend: (key) => updateComposerDraft(key, () => EMPTY_DRAFT),
    moveComposerDraft(from, to) {
      const moved = withSettledUploads(draftOf(from));
      updateComposerDraft(from, () => EMPTY_DRAFT);
      updateComposerDraft(to, (draft) => joinDrafts(moved, draft));
    },
    addLocalFiles(key, files, insert = (chips) => updateComposerDraft(key, (draft) => withChipsAtEnd(draft, chips))) {
      const attached = new Set(filesOf(draftOf(key)).map(({ path }) => fileKey(path)));
      const fresh = uniqueBy(files, ({ path }) => fileKey(path)).filter(({ path }) => !attached.has(fileKey(path)));
      const accepted = fresh.slice(0, Math.max(0, MAX_CHAT_ATTACHMENT_FILES - attached.size));
      if (accepted.length < fresh.length) showToast(`最多添加${MAX_CHAT_ATTACHMENT_FILES}个文件`, 3000);
      if (accepted.length > 0) insert(accepted.map(({ name, path }) => ({ kind: 'file', name, path })));

      // Attaching a file again retries its failed upload.
      const failed = files
        .map(({ path }) => fileKey(path))
        .filter((file) => draftOf(key).uploadStates[file]?.status === 'failed');
      if (failed.length === 0) return;
      updateComposerDraft(key, (draft) => ({ ...draft, uploadStates: failed.reduce(without, draft.uploadStates) }));
    },
    addComposerElement(key, element) {
      const webElements = [element].filter(isWebElementContextPayload);
      const dockElements = [element].filter(isDockElementContextPayload);
      updateComposerDraft(key, (draft) => withElements(draft, { webElements, dockElements }));
    },
    dropSkillChips(names) {
      const isGone = ({ kind, name }: Chip) => kind === 'skill' && names.includes(name);
      for (const [key, { chips }] of Object.entries(get().composerDrafts)) {
        if (!chips.some(isGone)) continue;
        updateComposerDraft(key, (draft) => ({ ...draft, chips: draft.chips.filter((chip) => !isGone(chip)) }));
      }
    },
    replaceDriveFile(id, { id: newId, name }) {
      const isMeant = (chip: Chip) =>
        chip.kind === 'file' && isCloudAttachmentPath(chip.path) && cloudFileIdOf(chip.path) === id;
      const file = { name, path: cloudAttachmentPath(newId, name) };
      for (const [key, { chips }] of Object.entries(get().composerDrafts)) {
        if (!chips.some(isMeant)) continue;
        updateComposerDraft(key, (draft) => ({
          ...draft,
          chips: draft.chips.map((chip) => (isMeant(chip) ? { ...chip, ...file } : chip)),
        }));
      }
    },
    setComposerCategory(key, category) {
      updateComposerDraft(key, (draft) => {
        const others = draft.chips.filter(({ kind }) => kind !== 'category');
        return { ...draft, chips: category ? [{ kind: 'category', ...category, offset: 0 }, ...others] : others };
      });
    },
  };
}
