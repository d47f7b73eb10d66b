import {
  canSubmit,
  type ComposerDraft,
  EMPTY_DRAFT,
  filesOf,
  isDraftEmpty,
  joinDrafts,
  withSettledUploads,
} from '../chat-model/composer-draft.ts';
import { commentSummary, type ComposerEntry, draftFromEntry, entryFromDraft } from '../chat-model/composer-entry.ts';
import { withFileNames } from '../chat-model/file-names.ts';
import { composerDraftKey, startingDraftKey } from '../store/composer-drafts.ts';
import { attachmentOnlyTitle } from '../store/conversation-rows.ts';
import { newTaskEnvironment } from '../store/environment.ts';
import { useAppStore, useComposerConnectors, useExpertStore } from '../store/index.ts';
import { routeAutoMode } from './mode/classifier.ts';

export function draftOf(conversationId: string | undefined): ComposerDraft {
  return useAppStore.getState().composerDrafts[composerDraftKey(conversationId)] ?? EMPTY_DRAFT;
}

/** Keeps the draft if the queue is full. */
export function enqueueFromComposer(conversationId: string): void {
  const { enqueueQueuedSend, clearComposerAfterSend } = useAppStore.getState();
  const { pendingTeams, setPendingTeam } = useExpertStore.getState();
  const draft = draftOf(conversationId);
  // Enter may be pressed again while the first press waits for a pasted picture.
  if (!canSubmit(draft) || !enqueueQueuedSend(entryFromDraft(conversationId, draft, pendingTeams[conversationId])))
    return;
  clearComposerAfterSend(composerDraftKey(conversationId));
  setPendingTeam(conversationId, null);
}

/**
 * Takes the new task's draft out of its composer, and resolves with the new conversation's id without waiting for the
 * agent to accept the turn, which can be slow. If there will be no conversation, the draft returns. `followUps` may grow
 * meanwhile: the keys of the drafts that the user has sent after it.
 */
export async function startConversation(followUps: readonly string[]): Promise<string> {
  const state = useAppStore.getState();
  const { newConversation, dispatchComposerEntry, clearComposerAfterSend, moveComposerDraft, devuMode } = state;
  const { pendingExpert, setPendingExpert } = useExpertStore.getState();
  const expert = newTaskEnvironment(state) === '本地' ? pendingExpert : null;
  const key = startingDraftKey();
  moveComposerDraft(composerDraftKey(undefined), key);
  const written = draftOf(key);
  const title = withFileNames(written).text.trim() || commentSummary(written) || attachmentOnlyTitle(filesOf(written));
  // Creating the conversation may take as long as the agent's start.
  const connectorIds = useComposerConnectors.getState().selectedIds;
  const { mode } = routeAutoMode(written.text, devuMode === 'devu' ? undefined : devuMode);
  /** What was chosen for the task returns with its text, but not what the next one may do, if the user is writing it. */
  function restoreChoices(): void {
    if (pendingExpert && !useExpertStore.getState().pendingExpert) setPendingExpert(pendingExpert);
    const { permissionProfile, setPermissionProfile } = useAppStore.getState();
    const isUnused = permissionProfile === state.usualPermissionProfile && isDraftEmpty(draftOf(undefined));
    if (isUnused) setPermissionProfile(state.permissionProfile);
  }
  // Also in the cloud, which has no experts: the choice was for this task.
  if (pendingExpert) setPendingExpert(null);
  try {
    const options = { devuMode: mode, expertId: expert?.id, expertType: expert?.type };
    const conversationId = await newConversation(title, options);
    const draft = draftOf(key);
    clearComposerAfterSend(key);
    const entry = { ...entryFromDraft(conversationId, draft), connectorIds };
    void dispatchComposerEntry(entry, {
      onTurnRejected() {
        restoreChoices();
        restoreComposerAfterReject(conversationId, draft);
      },
    });
    for (const followUp of followUps) sendFollowUp(followUp, conversationId);
    return conversationId;
  } catch (error) {
    restoreChoices();
    for (const sent of [key, ...followUps].reverse()) moveComposerDraft(sent, composerDraftKey(undefined));
    throw error;
  }
}

export function sendFollowUp(key: string, conversationId: string): void {
  useAppStore.getState().moveComposerDraft(key, composerDraftKey(conversationId));
  enqueueFromComposer(conversationId);
}

/** Moves everything the user wrote in a rejected conversation back to the new-task draft. */
function restoreComposerAfterReject(conversationId: string, first: ComposerDraft): void {
  const { queuedSends, updateComposerDraft } = useAppStore.getState();
  const queued = (queuedSends[conversationId] ?? []).map(draftFromEntry);
  const written = [first, ...queued, draftOf(conversationId)].reduce(joinDrafts);
  // An upload that was still running for the discarded conversation is joined again.
  updateComposerDraft(composerDraftKey(undefined), (current) => joinDrafts(withSettledUploads(written), current));
}

/** Puts the entry in front of the current draft. Does nothing if the entry has already been sent. */
export function restoreQueuedEntry(entry: ComposerEntry): void {
  const { conversationId, id } = entry;
  const { queuedSends, removeQueuedSend, updateComposerDraft } = useAppStore.getState();
  if (!queuedSends[conversationId]?.some((queued) => queued.id === id)) return;
  removeQueuedSend(conversationId, id);
  if (entry.pendingTeam) useExpertStore.getState().setPendingTeam(conversationId, entry.pendingTeam);
  updateComposerDraft(composerDraftKey(conversationId), (current) => joinDrafts(draftFromEntry(entry), current));
}
