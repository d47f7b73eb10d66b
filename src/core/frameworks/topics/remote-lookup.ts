import type { Conversation } from '#shared/chat/chat';
import { isPurePhoneConvId, toLocalConvId } from '#shared/mirror/ids';
import type { ConversationMode, TopicScope } from './scope.ts';

export interface RemoteMatch {
  mode: ConversationMode;
  conversation: Conversation;
}

const REMOTE_CONV_LOOKUP_HIT_TTL_MS = 30_000;
const REMOTE_CONV_LOOKUP_MISS_TTL_MS = 1_000;
const SLOW_LOOKUP_MS = 500;

/** Finds the conversation of a remote topic. The phone mirror asks many times per turn, so results are cached. */
export function createRemoteLookup({ log, local, cloud, phone }: TopicScope) {
  /** A lookup in flight has no expiry time yet. */
  const lookups = new Map<string, { result: Promise<RemoteMatch | undefined>; expiresAt: number }>();

  const asLocal = (conversation: Conversation): RemoteMatch => ({ mode: 'local', conversation });
  const findFast = (id: string) => local.chat.getConversationById(id).catch(() => undefined);

  /** Rejects if the listing fails, which is not the same as a conversation that is gone. */
  async function findLocal(id: string): Promise<Conversation | undefined> {
    return (await findFast(id)) ?? (await local.chat.listConversations()).find((row) => row.id === id);
  }

  async function findBound(convId: string): Promise<Conversation | undefined> {
    const binding = phone()?.getByPhoneConvId(convId);
    if (!binding) return undefined;
    const conversation = await findLocal(binding.localSessionId);
    if (!conversation) await phone()?.unbindPhone(convId);
    return conversation;
  }

  async function findListed(convId: string): Promise<Conversation | undefined> {
    const rows = await local.chat.listConversations().catch(() => []);
    return rows.find(({ id, externalKey }) => [id.trim(), externalKey?.trim(), toLocalConvId(id)].includes(convId));
  }

  async function lookupConversationByRemoteConvId(convId: string): Promise<RemoteMatch | undefined> {
    const bound = await findBound(convId).catch(() => undefined);
    const own = bound ?? (await (isPurePhoneConvId(convId) ? findFast(convId) : findListed(convId)));
    if (own) return asLocal(own);
    const conversation = cloud.store.findByConvId(convId);
    return conversation && { mode: 'cloud', conversation };
  }

  return {
    async findConversationByRemoteConvId(remoteId: string): Promise<RemoteMatch | undefined> {
      const convId = remoteId.trim();
      if (!convId) return undefined;
      const startedAt = Date.now();
      const known = lookups.get(convId);
      if (known && known.expiresAt > startedAt) return known.result;
      for (const [key, { expiresAt }] of lookups) if (expiresAt <= startedAt) lookups.delete(key);

      const lookup = { result: lookupConversationByRemoteConvId(convId), expiresAt: Infinity };
      lookups.set(convId, lookup);
      const match = await lookup.result;
      lookup.expiresAt = Date.now() + (match ? REMOTE_CONV_LOOKUP_HIT_TTL_MS : REMOTE_CONV_LOOKUP_MISS_TTL_MS);
      const elapsedMs = Date.now() - startedAt;
      if (elapsedMs > SLOW_LOOKUP_MS) {
        const found = match ? `mode=${match.mode} conversationId=${match.conversation.id}` : 'miss';
        log.warn(`[remote-conv-lookup] slow key=${convId} elapsedMs=${elapsedMs} ${found}`);
      }
      return match;
    },

    async findLocalConversationById(id: string): Promise<Conversation | undefined> {
      return id.trim() ? findLocal(id.trim()).catch(() => undefined) : undefined;
    },

    invalidateRemoteConvLookup: (convId: string): void => void lookups.delete(convId.trim()),
  };
}
