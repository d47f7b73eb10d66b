import { questionTitle } from '../../chat-model/expert-questions.ts';
import { pendingApprovals } from '../../chat-model/run.ts';
import { useAppStore } from '../../store/index.ts';
import { approvalQuestion } from '../cards/approval-texts.ts';

/** Tells users of screen readers that the agent has answered or waits for them. */
export function TurnAnnouncement({ conversationId }: { conversationId: string }) {
  const run = useAppStore((state) => state.runs[conversationId]);
  const [approval] = pendingApprovals(run);
  return (
    <p className="visually-hidden" role="status">
      {approval ? (
        // The next approval often asks the same, but is another question.
        <span key={approval.id}>助手在等你确认：{approvalQuestion(approval.presentation.toolName)}</span>
      ) : run?.askUser ? (
        `助手在等你回答：${questionTitle(run.askUser.questions[0]!)}`
      ) : (
        run?.status === 'completed' && '助手已回答'
      )}
    </p>
  );
}
