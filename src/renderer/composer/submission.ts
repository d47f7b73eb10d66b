import { composerDraftKey } from '../store/composer-drafts.ts';
import { useAppStore } from '../store/index.ts';
import type { ComposerEntry } from '../store/queue.ts';

function createComposerEntry(conversationId: string, text: string): ComposerEntry {
  const now = Date.now();
  const suffix = Math.random().toString(36).slice(2, 8).padEnd(6, '0');
  return { id: `queue-${now}-${suffix}`, conversationId, createdAt: now, text };
}

/** Keeps the draft if the queue is full. */
export function enqueueFromComposer(conversationId: string, text: string): void {
  const { enqueueQueuedSend, setComposerDraft } = useAppStore.getState();
  const isQueued = enqueueQueuedSend(createComposerEntry(conversationId, text));
  if (isQueued) setComposerDraft(composerDraftKey(conversationId), '');
}

/** Resolves with the new conversation's id without waiting for the agent to accept the turn, which can be slow. */
export async function startConversation(text: string): Promise<string> {
  const { newConversation, dispatchComposerEntry, setComposerDraft } = useAppStore.getState();
  const conversationId = await newConversation(text);
  void dispatchComposerEntry(createComposerEntry(conversationId, text), {
    onTurnRejected: () => restoreComposerAfterReject(conversationId, text),
  });
  setComposerDraft(composerDraftKey(undefined), '');
  return conversationId;
}

/** Moves everything the user wrote in a rejected conversation back to the new-task draft. */
function restoreComposerAfterReject(conversationId: string, firstText: string): void {
  const { queuedSends, composerDrafts } = useAppStore.getState();
  const queuedTexts = (queuedSends[conversationId] ?? []).map(({ text }) => text);
  const written = [firstText, ...queuedTexts, composerDrafts[composerDraftKey(conversationId)]];
  prependToDraft(composerDraftKey(undefined), written.filter(Boolean).join('\n'));
}

/** Does nothing if the entry has already been sent. */
export function restoreQueuedEntry({ conversationId, id, text }: ComposerEntry): void {
  const { queuedSends, removeQueuedSend } = useAppStore.getState();
  if (!queuedSends[conversationId]?.some((entry) => entry.id === id)) return;
  removeQueuedSend(conversationId, id);
  prependToDraft(composerDraftKey(conversationId), text);
}

/** Puts the text on its own line before the current draft. */
function prependToDraft(draftKey: string, text: string): void {
  const { composerDrafts, setComposerDraft } = useAppStore.getState();
  const current = composerDrafts[draftKey] ?? '';
  setComposerDraft(draftKey, current.trim() ? `${text}\n${current}` : text);
}
