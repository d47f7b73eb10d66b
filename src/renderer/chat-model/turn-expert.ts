import type { ChatMessage, ExpertIdentity } from '#shared/chat/chat';
import type { ChatRun } from './run.ts';
import type { ChatTurn } from './turns.ts';

/** Whom a question went to. Without a name, it was the default assistant. */
export interface AskedExpert {
  id?: string;
  name?: string;
  isTeam?: boolean;
}

/** Returns who gave the answer, or undefined for the default assistant. */
export function expertOfTurn(
  { responses }: Pick<ChatTurn, 'responses'>,
  run?: Pick<ChatRun, 'expertIdentity'>,
  asked?: AskedExpert,
): ExpertIdentity | undefined {
  const answering = responses.map(expertOfAnswer).findLast(Boolean) ?? run?.expertIdentity;
  return answering ?? (asked?.name ? { name: asked.name } : undefined);
}

function expertOfAnswer({
  handoffPhase,
  expertHandoff,
  expertIdentity,
  expertName,
}: ChatMessage): ExpertIdentity | undefined {
  if (handoffPhase) return handoffPhase === 'after' ? expertHandoff?.expert : undefined;
  return expertIdentity ?? (expertName ? { name: expertName } : undefined);
}
