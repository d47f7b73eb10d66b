import { Fragment } from 'react';
import { isNonBlank } from '../../chat-model/messages.ts';
import { type ChatRun, waitsForUser } from '../../chat-model/run.ts';
import { LIVE_OUTPUT_KEY, type TeamTimelineItem } from '../../chat-model/team-timeline.ts';
import { CompactDivider, CompactionDivider } from '../rows/compact-divider.tsx';
import { ThinkingRow } from '../rows/thinking-row.tsx';
import { ToolRow } from '../rows/tool-row.tsx';
import { AnswerBlock } from '../turn/answer-block.tsx';
import { MemberReplyRow } from './member-reply-row.tsx';
import type { Team } from './team-context.ts';

interface TeamTimelineProps {
  items: readonly TeamTimelineItem[];
  team: Team;
  run?: ChatRun;
  isActive: boolean;
  /** Whether the live answer is streaming, rather than waiting for the user. */
  isGrowing: boolean;
}

export function TeamTimeline({ items, team, run, isActive, isGrowing }: TeamTimelineProps) {
  return items.map((item) => {
    const { key } = item;
    switch (item.kind) {
      case 'speech': {
        const isLive = key === LIVE_OUTPUT_KEY;
        return (
          <Fragment key={key}>
            {item.thinking && <ThinkingRow text={item.thinking} active={isLive && isActive} />}
            {isNonBlank(item.text) && <AnswerBlock text={item.text.trim()} isGrowing={isLive && isGrowing} />}
          </Fragment>
        );
      }
      case 'tool':
        return <ToolRow key={key} tool={item.tool} isWaiting={waitsForUser(item.tool, run)} />;
      case 'compact':
        return item.mark ? (
          <CompactionDivider key={key} mark={item.mark} />
        ) : (
          <CompactDivider key={key} stats={item.stats} />
        );
      case 'member': {
        const { name, avatar } = team.memberDisplayOf(item.memberId);
        return (
          <MemberReplyRow key={`member-${key}`} text={item.text} memberId={item.memberId} name={name} avatar={avatar} />
        );
      }
    }
  });
}
