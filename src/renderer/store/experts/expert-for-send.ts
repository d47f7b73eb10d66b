import type { Conversation, ExpertIdentity } from '#shared/chat/chat';
import type { ExpertRecord } from '#shared/skills/experts';
import { friendlyIpcErrorMessage } from '../../bridge/errors.ts';
import type { ComposerEntry } from '../../chat-model/composer-entry.ts';
import { boundHandoffIdentity } from '../../chat-model/handoff.ts';
import type { StoreContext } from '../context.ts';

/** The identity under which a turn is shown. `expert` is the pending team, or else the conversation's expert. */
export function buildExpertIdentityForSend(
  conversation: Conversation | undefined,
  expert: ExpertRecord | undefined,
  handoffAvatar = expert?.avatar,
): ExpertIdentity | undefined {
  const isReplaced = expert && expert.id !== conversation?.expertId;
  const handedTo = isReplaced ? undefined : boundHandoffIdentity(conversation, handoffAvatar);
  return handedTo ?? (expert && { name: expert.displayName, ...(expert.avatar && { avatar: expert.avatar }) });
}

export function needsExpertPreparation({ findConversation, experts }: StoreContext, entry: ComposerEntry): boolean {
  return Boolean(entry.pendingTeam ?? (!experts().loaded && findConversation(entry.conversationId)?.expertId?.trim()));
}

/** Loads the expert list and the entry's team. Returns false, with a notice, if the team can't be loaded. */
export async function prepareExpert(
  { zarn, get, experts, user }: StoreContext,
  { conversationId, pendingTeam }: ComposerEntry,
  isCurrent: () => boolean,
): Promise<boolean> {
  const { signal } = user;
  if (!experts().loaded) await experts().refresh();
  if (!pendingTeam || !isCurrent()) return true;
  try {
    const { type = 'team', teamName } = await zarn.experts.load(conversationId, pendingTeam.id, 'team');
    if (signal.aborted) return false;
    get().setConversationExpert(conversationId, pendingTeam.id, type, teamName);
    // The user may have picked another team for the next message.
    if (experts().pendingTeams[conversationId]?.id === pendingTeam.id) experts().setPendingTeam(conversationId, null);
    return true;
  } catch (error) {
    const notice = `召唤专家团失败：${friendlyIpcErrorMessage(error, '请稍后重试')}`;
    if (!signal.aborted) get().showChatSendNotice(notice);
    return false;
  }
}
