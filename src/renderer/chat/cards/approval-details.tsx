import { getToolPresentation, readableInput } from '../../chat-model/tool-presentation.ts';
import { FoldedText } from '../../ui/folded-text.tsx';
import styles from './hitl-card.module.css';

interface ApprovalDetailsProps {
  toolName: string;
  /** A command line, or all arguments of another tool as JSON. */
  commandText: string;
}

/** What exactly the agent wants to do: with which file, say, and what it would write there. */
export function ApprovalDetails({ toolName, commandText }: ApprovalDetailsProps) {
  const args = parseArguments(commandText);
  const target = args && getToolPresentation({ name: toolName, input: args }).primary?.value;
  // Whatever isn't the target is shown as well: the user answers for all of it.
  const others = args && Object.fromEntries(Object.entries(args).filter(([, value]) => value !== target));
  const text = others ? readableInput(others) : commandText;
  return (
    <div className={styles.details} data-testid="approval-command">
      {target !== undefined && <p className={styles.target}>{readableInput(target)}</p>}
      {text && (
        <pre className={styles.command} tabIndex={0} aria-label="详情">
          <FoldedText text={text} />
        </pre>
      )}
    </div>
  );
}

function parseArguments(commandText: string): Record<string, unknown> | undefined {
  try {
    const args: unknown = JSON.parse(commandText);
    return typeof args === 'object' && args !== null ? { ...args } : undefined;
  } catch {
    return undefined;
  }
}
