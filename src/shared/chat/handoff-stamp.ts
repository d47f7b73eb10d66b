import type { ExpertHandoff } from '../skills/expert-plans.ts';
import type { ChatMessage, HandoffPhase } from './chat.ts';

/** Marks a message as lying before or after the point where an expert took over the turn. */
export function stampHandoffMessage(message: ChatMessage, handoff: ExpertHandoff, phase: HandoffPhase): ChatMessage {
  const {
    expertId: _id,
    expertType: _type,
    expertName: _name,
    expertIdentity: _identity,
    expertNone: _none,
    ...kept
  } = message;
  const { planId, expert } = handoff;
  const isStamped = message.expertHandoff?.planId === planId && message.handoffPhase === phase;
  return {
    ...kept,
    id: isStamped ? message.id : `${message.id}#handoff-${encodeURIComponent(planId)}-${phase}`,
    expertHandoff: handoff,
    handoffPhase: phase,
    ...(phase === 'before'
      ? { expertNone: true }
      : { expertId: expert.id, expertType: 'agent', expertName: expert.name }),
  };
}
