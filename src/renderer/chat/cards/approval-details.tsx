import { type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react';
import { type Fields, fieldsOf, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { visibleText } from '#shared/lib/visible-text';
import { readCronOpItem, resolveCronOp } from '../../analytics/cron-ops.ts';
import {
  classifyTool,
  getToolPresentation,
  isClassCertain,
  namedInput,
  readableInput,
} from '../../chat-model/tool-presentation.ts';
import {
  describeReading,
  describeSchedule,
  scheduleNotes,
  UNATTENDED_NOTE,
} from '../../scheduled/describe-schedule.ts';
import { FoldedText } from '../../ui/folded-text.tsx';
import { useChatScope } from '../turn/chat-scope.ts';
import styles from './hitl-card.module.css';

/** How much is shown of each argument if there are several. */
const LINES_OF_SEVERAL = 4;

interface ApprovalDetailsProps {
  toolName?: string;
  /** The command line or, for other tools, all arguments as JSON. */
  commandText: string;
  texts: string[];
  /** Shown before the texts. */
  children?: ReactNode;
}

/** Shows exactly what the agent wants to do, e.g. the content to write. */
export function ApprovalDetails({ toolName, commandText, texts, children }: ApprovalDetailsProps) {
  const { isCloud } = useChatScope();
  return (
    <div className={styles.details} data-testid="approval-command">
      {children}
      {texts.length > 0 && <CallTexts texts={texts.map(visibleText)} />}
      {!isCloud && letsTaskRun(commandText, toolName) && <p className={styles.note}>{UNATTENDED_NOTE}</p>}
    </div>
  );
}

/** Each text is folded by itself, so that a long one doesn't push the others out of sight. */
function CallTexts({ texts }: { texts: string[] }) {
  const box = useRef<HTMLPreElement>(null);
  const [isCut, setCut] = useState(false);
  const id = useId();
  useLayoutEffect(() => {
    const { current } = box;
    const observer = new ResizeObserver(() => setCut(current!.scrollHeight > current!.clientHeight + 1));
    observer.observe(current!);
    return () => observer.disconnect();
  }, []);
  return (
    <>
      {/* A label would replace the text, also where the card refers to it. */}
      <pre ref={box} id={id} className={styles.command} tabIndex={0} role="group" aria-describedby={id}>
        {texts.map((text, index) => (
          <div key={index}>
            <FoldedText text={text} lines={texts.length > 1 ? LINES_OF_SEVERAL : undefined} />
          </div>
        ))}
      </pre>
      {/* Blank lines could make the part in sight pass for the whole. */}
      {isCut && <p className={styles.note}>下面还有内容，请滚动查看</p>}
    </>
  );
}

/** Returns the file that the call creates or replaces. */
export function writtenFile(commandText: string, toolName = ''): string | undefined {
  const { kind, primary } = getToolPresentation({ name: toolName, input: parseArguments(commandText) });
  return kind === 'file-create' && isClassCertain(toolName) ? textOf(primary?.value) : undefined;
}

/** The target is the file, the address or else the tool. The texts have everything else, since the user approves it all. */
export function approvalDetails(commandText: string, toolName = ''): { target?: string; texts: string[] } {
  const args = parseArguments(commandText);
  const { kind, primary } = getToolPresentation({ name: toolName, input: args });
  const command = kind === 'command' ? primary?.value : undefined;
  const isNamed = kind === 'general' || !isClassCertain(toolName);
  if (!args || kind === 'command' || isNamed) {
    // The card's heading doesn't tell what such a tool does.
    const target = isNamed ? toolName + scheduleInWords(toolName, args) : undefined;
    return { target, texts: args ? namedTexts(args, command) : [commandText] };
  }
  const targetName = Object.keys(args).find((name) => args[name] === primary?.value);
  const others = Object.fromEntries(Object.entries(args).filter(([name]) => name !== targetName));
  // Beside the file's name, its text needs no name of its own.
  const isOnlyContent = kind === 'file-create' && Object.keys(others).join() === 'content';
  return {
    target: readableInput(primary?.value),
    texts: isOnlyContent ? [readableInput(others)] : namedTexts(others),
  };
}

/**
 * The command comes first, and then the shortest: only what is in sight tells the user what they allow. A new text always
 * stands below the old one that it replaces.
 */
function namedTexts(args: Record<string, unknown>, command?: unknown): string[] {
  const isOther = (name: string) => Number(args[name] !== command);
  const textOfArgument = (name: string) => (name in args ? namedInput({ [name]: args[name] }) : '');
  const lengthOf = (name: string) =>
    textOfArgument(name).length + (name.startsWith('new') ? textOfArgument(name.replace('new', 'old')).length : 0);
  return Object.keys(args)
    .toSorted((a, b) => isOther(a) - isOther(b) || lengthOf(a) - lengthOf(b))
    .map(textOfArgument);
}

/** Few users can read the schedule in the call that creates or changes a scheduled task. */
function scheduleInWords(toolName: string, args: unknown): string {
  if (!resolveCronOp(toolName, args)) return '';
  const { cron: expr } = readCronOpItem(toolName, args, '');
  const { job, patch } = fieldsOf(args);
  const sources = [args, job, patch].map(fieldsOf);
  const schedules = sources.map(({ schedule }) => fieldsOf(schedule));
  if (!expr) return inBrackets([plainSchedule(schedules)]);
  const zones = [...sources, ...schedules].flatMap(({ timezone, tz }) => textOf(timezone) ?? textOf(tz) ?? []);
  const schedule = { kind: 'cron' as const, expr, timezone: zones[0] ?? '' };
  // The call doesn't tell whether the agent's tool creates a one-time task for a fixed date.
  return inBrackets([describeSchedule(schedule).replace(/^每年/, ''), ...scheduleNotes(schedule)]);
}

const inBrackets = (texts: string[]) => (texts[0] ? `（${texts.join('，')}）` : '');

/** Describes the time of a single run, or an interval. */
function plainSchedule(schedules: Fields[]): string {
  const { at, everyMs } = schedules.find((schedule) => schedule.at ?? schedule.everyMs) ?? {};
  const runAt = typeof at === 'number' ? at : Date.parse(textOf(at) ?? '');
  if (Number.isFinite(runAt)) return describeReading({ kind: 'once', runAt });
  return Number(everyMs) > 0 ? describeReading({ kind: 'interval', everyMs: Number(everyMs) }) : '';
}

/** Whether a scheduled task may run as the call leaves it. Nobody is asked again when it does. */
export function letsTaskRun(commandText: string, toolName = ''): boolean {
  const op = resolveCronOp(toolName, parseArguments(commandText));
  return classifyTool(toolName).label === '定时任务' && op !== 'disable' && op !== 'delete';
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
