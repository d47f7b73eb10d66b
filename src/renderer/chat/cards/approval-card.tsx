import { useLayoutEffect, useRef } from 'react';
import type { ApprovalRequest } from '#shared/chat/questions';
import { classifyTool } from '../../chat-model/tool-presentation.ts';
import { useAppStore } from '../../store/index.ts';
import { ApprovalDetails } from './approval-details.tsx';
import { showDirectionMarks } from './direction-marks.ts';
import { HitlCard } from './hitl-card.tsx';
import { HitlOption } from './hitl-option.tsx';
import styles from './hitl-card.module.css';

/** A new card ignores clicks for this long, since they were aimed at whatever was there before. */
const CLICK_GUARD_MS = 400;

/** Replaces the agent's technical option descriptions with when the user will be asked again. */
const CONSEQUENCES: Record<string, string> = {
  仅本次授权执行: '',
  本次会话内自动放行同类操作: '这个任务里，同类操作不再询问',
  '写回磁盘，所有会话均自动放行': '以后所有任务里，同类操作都不再询问',
  拒绝执行此工具: '',
};

/** Asks whether the agent may use a tool. Once it is resolved, the next approval replaces it. */
export function ApprovalCard({ approval, dock }: { approval: ApprovalRequest; dock?: boolean }) {
  const { id, conversationId, presentation } = approval;
  const { toolName = '', commandText, options } = presentation;
  const isBusy = useAppStore((state) => Object.values(state.resolvingApprovals).includes(conversationId));
  const progress = useAppStore((state) => state.approvalQueueProgress[conversationId]);
  const resolveApproval = useAppStore((state) => state.resolveApproval);
  const shownAt = useRef(0);

  useLayoutEffect(() => {
    shownAt.current = performance.now();
  }, [id]);

  function choose(label: string): void {
    if (performance.now() - shownAt.current >= CLICK_GUARD_MS) void resolveApproval(id, label);
  }

  return (
    <HitlCard
      title={showDirectionMarks(approvalCardTitle(presentation))}
      pager={
        progress &&
        progress.total > 1 && <span className={styles.pager}>{`${progress.completed + 1} / ${progress.total}`}</span>
      }
      isNumbered={options.length > 0}
      dock={dock}
      testId="approval-card"
    >
      {commandText && <ApprovalDetails key={id} toolName={toolName} commandText={commandText} />}
      {options.map(({ label, description = '' }, index) => (
        <HitlOption
          key={label}
          index={index + 1}
          label={label}
          description={CONSEQUENCES[description] ?? description}
          disabled={isBusy}
          onChoose={() => choose(label)}
        />
      ))}
    </HitlCard>
  );
}

function approvalCardTitle({ title, callGoal, toolName }: ApprovalRequest['presentation']): string {
  if (callGoal) return callGoal;
  if (!toolName) return title;
  const { kind, label } = classifyTool(toolName);
  return `允许${kind === 'file-create' ? '写入文件' : label}吗？`;
}
