import { createContext } from 'react';
import { type SandboxNetwork, findNetworkRule } from '#shared/agent/sandbox';
import type { Conversation } from '#shared/chat/chat';
import { envOfConversation } from '#shared/chat/conversation-ids';
import { DEFAULT_SESSION_PERMISSION } from '#shared/chat/permission';

/**
 * Whether what is drawn may request other hosts without a click. An address can carry what the agent has read to any
 * host, so the default is no.
 */
export const WebAccessContext = createContext(false);

/** If the agent may use the network without asking, and reach any host, so may what it has written. */
export function mayRequestWeb(
  conversations: readonly Pick<Conversation, 'id' | 'group' | 'permissionProfile'>[],
  conversationId: string | undefined,
  hasNetworkRules: boolean,
): boolean {
  if (!conversationId) return false;
  const conversation = conversations.find(({ id }) => id === conversationId) ?? { id: conversationId };
  const { permissionProfile = DEFAULT_SESSION_PERMISSION } = conversation;
  if (envOfConversation(conversation) === '云端') return true;
  return !hasNetworkRules && permissionProfile !== DEFAULT_SESSION_PERMISSION;
}

/** Whether the agent may reach the address, which the window would request because of it. */
export function isReachable(network: SandboxNetwork, url = ''): boolean {
  const host = /^https?:/i.test(url) && URL.parse(url)?.hostname;
  return !host || findNetworkRule(network, host) === undefined;
}

/** Instructions to the preprocessor can put an address together. These name no file. */
const INSTRUCTION = /(?:^|'\/)[^\p{L}\p{N}\p{P}\p{S}]*!(?!(?:theme|pragma)[ \t]+[\w \t-]+$)/mu;
/** An address, or what can stand for one: characters by number, calls of functions, and formulas, which have macros. */
const ADDRESS = /:\/\/|&#|<U\+|%\w+\s*\(|(?:<|@start)(?:latex|math)/i;

/** Whether a PlantUML diagram could name an address, which the server that draws it would request. */
export function mayNameAddress(plantUml: string): boolean {
  return INSTRUCTION.test(plantUml) || ADDRESS.test(plantUml);
}
