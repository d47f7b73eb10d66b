import { createHash } from 'node:crypto';

export function splitLogCategory(message: string): { category: string; text: string } {
  const tag = /^\s*\[([^[\]\s]{1,32})\]\s*/.exec(message);
  return tag ? { category: tag[1]!, text: message.slice(tag[0].length) } : { category: 'app', text: message };
}

const CONVERSATION_PAIR = /(?:conversationId|conversation_id|sessionId|sessionid|session_id|session)=([^\s,|)]+)/;
const PLACEHOLDER = /^\((empty|空|none|unknown)\)?$/i;

/** Extracts the conversation id from a log message, if it contains one. */
export function inferConversationId(message: string): string | undefined {
  const value = CONVERSATION_PAIR.exec(message)?.[1]?.replaceAll(/^"+|"+$/g, '');
  return value && !PLACEHOLDER.test(value) ? value : undefined;
}

/** The hash keeps names unique for ids that differ only in replaced characters. */
export function conversationLogFileName(conversationId: string): string {
  const id = conversationId.trim();
  const readable = id
    .replaceAll(/[^A-Za-z0-9._-]/g, '_')
    .replaceAll(/\.{2,}/g, '_')
    .slice(0, 48);
  const digest = createHash('sha256').update(id).digest('hex').slice(0, 12);
  return `conversation-${readable || 'unknown'}-${digest}.log`;
}
