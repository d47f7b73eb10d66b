import { useEffect, useState } from 'react';
import type { ApprovalRequest } from '#shared/questions';
import { classifyTool } from '../../chat-model/tool-presentation.ts';
import { useAppStore } from '../../store/index.ts';
import { HitlCard } from './hitl-card.tsx';
import { HitlOption } from './hitl-option.tsx';
import styles from './hitl-card.module.css';

/** So long a card that has just come takes no answer: the click was meant for what stood there before. */
const CLICK_GUARD_MS = 400;

/** Asks whether the agent may use a tool. Needs a key of its own for each approval. */
export function ApprovalCard({ approval }: { approval: ApprovalRequest }) {
  const { id, conversationId, presentation } = approval;
  const isBusy = useAppStore((state) => Object.values(state.resolvingApprovals).includes(conversationId));
  const progress = useAppStore((state) => state.approvalQueueProgress[conversationId]);
  const resolveApproval = useAppStore((state) => state.resolveApproval);
  const [isGuarded, setGuarded] = useState(true);

  useEffect(() => {
    const timer = setTimeout(() => setGuarded(false), CLICK_GUARD_MS);
    return () => clearTimeout(timer);
  }, []);

  return (
    <HitlCard
      title={approvalCardTitle(presentation)}
      pager={
        progress &&
        progress.total > 1 && <span className={styles.pager}>{`${progress.completed + 1} / ${progress.total}`}</span>
      }
      testId="approval-card"
    >
      {presentation.commandText && (
        <pre className={styles.command} data-testid="approval-command">
          {readable(presentation.commandText)}
        </pre>
      )}
      {presentation.options.map(({ label, description }, index) => (
        <HitlOption
          key={label}
          index={index + 1}
          label={label}
          description={description}
          disabled={isBusy || isGuarded}
          onChoose={() => void resolveApproval(id, label)}
        />
      ))}
    </HitlCard>
  );
}

function approvalCardTitle({ title, callGoal, toolName }: ApprovalRequest['presentation']): string {
  if (callGoal) return callGoal;
  return toolName ? `${classifyTool(toolName).label}需要你的授权` : title;
}

/** The arguments of most tools come as JSON on one line. */
function readable(command: string): string {
  if (command.length < 80) return command;
  try {
    return JSON.stringify(JSON.parse(command), null, 2);
  } catch {
    return command;
  }
}
