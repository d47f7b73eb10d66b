import { parseJson } from '#shared/lib/json';
import { getToolPresentation, readableInput } from '../../chat-model/tool-presentation.ts';
import { FoldedText } from '../../ui/folded-text.tsx';
import { showDirectionMarks } from './direction-marks.ts';
import styles from './hitl-card.module.css';

interface ApprovalDetailsProps {
  toolName: string;
  /** The command line or, for other tools, all arguments as JSON. */
  commandText: string;
}

/** Shows exactly what the agent wants to do, e.g. the target file and the content to write. */
export function ApprovalDetails({ toolName, commandText }: ApprovalDetailsProps) {
  const args = parseArguments(commandText);
  const presentation = args && getToolPresentation({ name: toolName, input: args });
  const target = presentation?.primary?.value;
  const isCommand = presentation?.kind === 'command';
  // Show all other arguments too, since the user approves the whole call.
  const others = args && Object.fromEntries(Object.entries(args).filter(([, value]) => isCommand || value !== target));
  const text = others ? readableInput(others) : commandText;
  return (
    <div className={styles.details} data-testid="approval-command">
      {target !== undefined && !isCommand && (
        <p className={styles.target}>{showDirectionMarks(readableInput(target))}</p>
      )}
      {text && (
        <pre className={styles.command} tabIndex={0} aria-label="详情">
          <FoldedText text={showDirectionMarks(text)} />
        </pre>
      )}
    </div>
  );
}

/**
 * A command may look like arguments in JSON. Parsing it could drop a part that runs, such as the first of two equal
 * names, so the text must be exactly what the core writes for arguments.
 */
export function parseArguments(commandText: string): Record<string, unknown> | undefined {
  const args = parseJson(commandText);
  const isExact = typeof args === 'object' && args !== null && JSON.stringify(args) === commandText;
  return isExact ? { ...args } : undefined;
}
