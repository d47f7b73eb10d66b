/*
 * Renders one pending approval as a card: the tool's name decides the question, the call's text is
 * split into a target and detail texts, and the label of the chosen option is sent back as the
 * decision. The store tells how far the conversation's queue has come and whether an approval is
 * being resolved. The options can be chosen only while nothing is being resolved for the
 * conversation and the click guard is off.
 */
import type { ApprovalRequest } from '#shared/chat/questions';
import { visibleText } from '#shared/lib/visible-text';
import { useAppStore } from '../../store/index.ts';
import { useClickGuard } from '../../ui/click-guard.ts';
import { ApprovalDetails, approvalDetails, writtenFile } from './approval-details.tsx';
import { approvalQuestion, optionConsequence } from './approval-texts.ts';
import { HitlCard } from './hitl-card.tsx';
import { HitlOption } from './hitl-option.tsx';
import { ReplacedFile } from './replaced-file.tsx';
import styles from './hitl-card.module.css';

/** Asks whether the agent may use a tool. Once it is resolved, the next approval replaces it. */
export function ApprovalCard({ approval, dock }: { approval: ApprovalRequest; dock?: boolean }) {
  const { id, conversationId, presentation } = approval;
  const { toolName, commandText, callGoal, options } = presentation;
  // The map's values are conversation ids, so resolving one approval also disables the options of
  // another in the same conversation.
  const isBusy = useAppStore((state) => Object.values(state.resolvingApprovals).includes(conversationId));
  const progress = useAppStore((state) => state.approvalQueueProgress[conversationId]);
  const resolveApproval = useAppStore((state) => state.resolveApproval);
  const { target, texts } = commandText ? approvalDetails(commandText, toolName) : { texts: [] };
  // The key includes the text, so a call that changes under the same id counts as a new one.
  const isGuarded = useClickGuard(`${id} ${commandText}`);

  // The details are keyed by the approval's id, so the next approval doesn't inherit the scroll
  // position of this one.
  return (
    <HitlCard
      title={approvalQuestion(toolName)}
      target={target}
      details={
        <>
          {commandText && (
            <ApprovalDetails key={id} toolName={toolName} commandText={commandText} texts={texts}>
              <ReplacedFile path={writtenFile(commandText, toolName)} />
            </ApprovalDetails>
          )}
          {callGoal && (
            <p className={styles.statement} title={visibleText(callGoal)}>
              助手的说明：{visibleText(callGoal)}
            </p>
          )}
        </>
      }
      pager={
        progress &&
        progress.total > 1 && <span className={styles.pager}>{`${progress.completed + 1} / ${progress.total}`}</span>
      }
      isNumbered={options.length > 0}
      dock={dock}
      testId="approval-card"
    >
      {options.map(({ label, description }, index) => (
        <HitlOption
          key={label}
          index={index + 1}
          label={label}
          description={optionConsequence(description, presentation)}
          disabled={isBusy || isGuarded}
          onChoose={() => void resolveApproval(id, label)}
        />
      ))}
    </HitlCard>
  );
}
