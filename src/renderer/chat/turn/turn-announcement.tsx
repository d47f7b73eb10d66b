import { useState } from 'react';
import type { ApprovalRequest } from '#shared/chat/questions';
import { cutText } from '#shared/lib/cut-text';
import { questionTitle } from '../../chat-model/expert-questions.ts';
import { type ChatRun, pendingApprovals } from '../../chat-model/run.ts';
import { useAppStore } from '../../store/index.ts';
import { useAnnouncement } from '../../ui/announce.ts';
import { approvalDetails } from '../cards/approval-details.tsx';
import { approvalQuestion } from '../cards/approval-texts.ts';

const SPOKEN_LENGTH = 200;

/** Tells users of screen readers that the agent has answered or waits for them. */
export function TurnAnnouncement({ conversationId }: { conversationId: string }) {
  const run = useAppStore((state) => state.runs[conversationId]);
  const [runAtOpening] = useState(run);
  const isNews = run?.startedAt !== runAtOpening?.startedAt || runAtOpening?.status !== 'completed';
  // The next approval often asks the same, but is another question.
  useAnnouncement(
    run && (announcedQuestion(run) ?? (isNews && run.status === 'completed' && '助手已回答')),
    pendingApprovals(run)[0]?.id,
  );
  return null;
}

function announcedQuestion(run: ChatRun): string | undefined {
  const [approval] = pendingApprovals(run);
  if (approval)
    return `助手在等你确认：${approvalQuestion(approval.presentation.toolName)}${subjectOf(approval)}。按 Shift+Tab 回答`;
  return run.askUser && `助手在等你回答：${questionTitle(run.askUser.questions[0]!)} 按 Shift+Tab 回答`;
}

/** The beginning of what the card shows, and how much more that is. */
function subjectOf({ presentation: { commandText, toolName } }: ApprovalRequest): string {
  const { target, texts } = approvalDetails(commandText ?? '', toolName);
  const [first = '', ...others] = target ? [target, ...texts] : texts;
  const spoken = cutText(first, SPOKEN_LENGTH);
  const rest = first.length - spoken.length + others.join('').length;
  return rest > 0 ? `${spoken}……后面还有 ${rest} 个字，请在卡片里读完` : spoken;
}
