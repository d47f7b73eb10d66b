import type { ChatMessage } from '#shared/chat/chat';
import type { ExpertHandoff } from '#shared/skills/expert-plans';
import { normalizeExpertHandoffMessages } from './handoff.ts';
import { mergeConversationMessages } from './message-list.ts';
import { isNonBlank } from './messages.ts';
import type { ChatRun } from './run.ts';
import { buildTurnTimeline, turnTools } from './turn-tools.ts';
import { type ChatTurn, turnAnswer } from './turns.ts';

export interface ExpertHandoffSplit {
  /** Undefined if nothing was said before the handoff. `after` is then the whole turn. */
  before?: ChatTurn;
  after: ChatTurn;
  run?: ChatRun;
}

/** Splits a turn where an expert took it over. Returns undefined if none did. */
export function splitExpertHandoffTurn(turn: ChatTurn, run: ChatRun | undefined): ExpertHandoffSplit | undefined {
  const responses = run?.handoffPrevious
    ? mergeConversationMessages(turn.responses, [run.handoffPrevious])
    : normalizeExpertHandoffMessages(turn.responses);
  const handoff = run?.expertHandoff ?? responses.find((response) => response.expertHandoff)?.expertHandoff;
  if (!handoff) return undefined;

  const afterId = `${turn.id}#handoff-${handoff.planId}`;
  const earlier = responses.filter(({ handoffPhase }) => handoffPhase === 'before');
  const later = responses.filter(({ handoffPhase }) => handoffPhase === 'after');
  if (later.length === 0) {
    const conversationId = run?.conversationId ?? responses[0]?.conversationId ?? '';
    later.push(identityMessage(`${afterId}-identity`, conversationId, handoff));
  }
  const before = { ...turn, responses: earlier };
  const after = { id: afterId, responses: later };
  return isNonBlank(turnAnswer(before)) ? { before, after, run } : joinHalves(before, after, run);
}

/** Lets the turn name the expert before they have answered. */
function identityMessage(id: string, conversationId: string, handoff: ExpertHandoff): ChatMessage {
  return {
    id,
    conversationId,
    role: 'assistant',
    blocks: [],
    createdAt: handoff.handedOffAt,
    expertHandoff: handoff,
    handoffPhase: 'after',
    expertId: handoff.expert.id,
    expertName: handoff.expert.name,
    expertType: 'agent',
  };
}

function joinHalves(before: ChatTurn, after: ChatTurn, run: ChatRun | undefined): ExpertHandoffSplit {
  const timeline = [...(buildTurnTimeline(before) ?? []), ...((run ? run.timeline : buildTurnTimeline(after)) ?? [])];
  const responses = [...before.responses, ...after.responses].map((response, index): ChatMessage => {
    const blocks = response.blocks.filter(({ type }) => type !== 'timeline');
    if (index === 0 && timeline.length > 0) blocks.unshift({ type: 'timeline', timeline });
    return { ...response, blocks };
  });
  return {
    after: { ...before, responses },
    run: run && { ...run, timeline, tools: [...turnTools(before), ...run.tools] },
  };
}
