import { localTimeZone } from '#shared/cron/cron-expression';
import { parseJson } from '#shared/lib/json';
import { visibleText } from '#shared/lib/visible-text';
import { readCronOpItem, resolveCronOp } from '../../analytics/cron-ops.ts';
import { getToolPresentation, namedInput, readableInput } from '../../chat-model/tool-presentation.ts';
import { describeSchedule } from '../../scheduled/describe-schedule.ts';
import { FoldedText } from '../../ui/folded-text.tsx';
import styles from './hitl-card.module.css';

interface ApprovalDetailsProps {
  toolName?: string;
  /** The command line or, for other tools, all arguments as JSON. */
  commandText: string;
}

/** Shows exactly what the agent wants to do, e.g. the target file and the content to write. */
export function ApprovalDetails({ toolName, commandText }: ApprovalDetailsProps) {
  const { target, text } = approvalDetails(commandText, toolName);
  return (
    <div className={styles.details} data-testid="approval-command">
      {target && <p className={styles.target}>{visibleText(target)}</p>}
      {text && (
        <pre className={styles.command} tabIndex={0} aria-label="详情">
          <FoldedText text={visibleText(text)} />
        </pre>
      )}
    </div>
  );
}

/** The target is the file, the address or else the tool. The text has everything else, since the user approves it all. */
export function approvalDetails(commandText: string, toolName = ''): { target?: string; text: string } {
  const args = parseArguments(commandText);
  const { kind, primary } = getToolPresentation({ name: toolName, input: args });
  if (!args || kind === 'command' || kind === 'general') {
    // The card's heading doesn't name a tool of an unknown kind.
    const target = kind === 'general' ? toolName + scheduleInWords(toolName, args) : undefined;
    return { target, text: args ? namedInput(args) : commandText };
  }
  const targetName = Object.keys(args).find((name) => args[name] === primary?.value);
  const others = Object.entries(args).filter(([name]) => name !== targetName);
  return { target: readableInput(primary?.value), text: namedInput(Object.fromEntries(others)) };
}

/** Few users can read the expression in the call that creates or changes a scheduled task. */
function scheduleInWords(toolName: string, args: unknown): string {
  const expr = resolveCronOp(toolName, args) && readCronOpItem(toolName, args, '').cron;
  const words = expr && describeSchedule({ kind: 'cron', expr, timezone: localTimeZone() });
  return words ? `（${words}）` : '';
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
