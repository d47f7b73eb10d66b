import { createHash } from 'node:crypto';
import type { LastingApproval } from '#core/runtime';
import { extractCallGoal } from '#shared/chat/approval-goal';
import { ALLOW_ONCE, readCardQuestion } from '#shared/chat/card-questions';
import type { ApprovalOption, ApprovalRequest, AskUserQuestion } from '#shared/chat/questions';
import { type Fields, fieldsOf, isFields, itemsOf, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { EXPERT_PLANNING_TOOL, parseAskUserExpertNoPlan, parseAskUserExpertPlan } from '../experts/expert-results.ts';
import type { E2aResponseFrame } from '../link/frames.ts';
import { parseHistoryToolInput } from '../records/records.ts';
import { MARK, redactSensitiveToolArgs, redactSensitiveToolText } from '../records/redaction.ts';

const ALLOW_IN_SESSION = '会话内记住';
const ALLOW_FOR_GOOD = '永久记住';
const REFUSAL = '拒绝';
const COMMAND_NAMES = ['command', 'cmd', 'script'];

/** Id prefix of the interrupt that asks how to continue when no expert team was found. */
export const NO_PLAN_PREFIX = 'dadezedu-no-plan:';

const COMMAND_TOOL = /command|shell|terminal|bash|exec/i;
/** An agent may put a namespace before the name. */
const CRON_TOOL = /(?:^|__|[./:])cron(?:_|$)/i;

/** Whether the tool can create or change a scheduled task. */
export function isCronTool(toolName = ''): boolean {
  return CRON_TOOL.test(toolName);
}

export function isRefusal(label: string): boolean {
  return label.startsWith(REFUSAL) || /^(?:deny|reject)\b/i.test(label);
}

/** Arguments that are programs themselves. */
const PROGRAM_NAMES = [...COMMAND_NAMES, 'code', 'program'];

/**
 * What the agent may remember after this answer: an approved call, and its tool if that can't run just anything. Returns
 * undefined for an answer that doesn't last.
 */
export function lastingApproval({ presentation }: ApprovalRequest, label: string): LastingApproval | undefined {
  if ([ALLOW_ONCE, ALLOW_IN_SESSION, REFUSAL].includes(label)) return undefined;
  // The agent may have options of its own, and store something for them too. But this may also be a refusal for good.
  if (label !== ALLOW_FOR_GOOD) return {};
  const { kind, toolName, commandText, callHash } = presentation;
  const args = parseJson(commandText ?? '');
  // A command that is the only argument stands alone.
  const isBounded = kind !== 'exec' && isFields(args) && !PROGRAM_NAMES.some((name) => name in args);
  return { callHash, toolName: isBounded ? toolName : undefined };
}

/** A header is the tool's name, ends with it after a colon, or has it in backticks. */
function toolNameFromHeader(header = ''): string | undefined {
  return (/`([^`\s]+)`/.exec(header) ?? /(?:^|[:：])\s*([A-Za-z_][\w.-]*)$/.exec(header))?.[1];
}

function approvalKind(toolName: string | undefined): 'exec' | 'plugin' {
  return toolName && COMMAND_TOOL.test(toolName) ? 'exec' : 'plugin';
}

function defaultApprovalOptions(): ApprovalOption[] {
  return [
    { label: ALLOW_ONCE, description: '仅本次授权执行' },
    { label: ALLOW_IN_SESSION, description: '本次会话内自动放行同类操作' },
    { label: ALLOW_FOR_GOOD, description: '写回磁盘，所有会话均自动放行' },
    { label: REFUSAL, description: '拒绝执行此工具' },
  ];
}

/**
 * Leaves out the options that make the agent ask no more, if it may create a scheduled task. That has full access, so it
 * stays off until the user has seen what it does.
 */
function offeredOptions(options: ApprovalOption[], toolNames: (string | undefined)[]): ApprovalOption[] {
  const isOnlyOnce = toolNames.some(isCronTool) && options.some(({ label }) => label === ALLOW_ONCE);
  return isOnlyOnce ? options.filter(({ label }) => label === ALLOW_ONCE || isRefusal(label)) : options;
}

/** Attaches expert plan data to a question only if the plan's id matches the interrupt. */
export function parseAskUserQuestions(raw: unknown, interrupt: { id: string; source: string }): AskUserQuestion[] {
  return itemsOf(raw).flatMap((item) => {
    const { question, header, multiSelect, options } = readCardQuestion(item);
    return question ? [{ question, header, options, multiSelect, ...expertSubject(item, interrupt) }] : [];
  });
}

function expertSubject(item: Fields, { id, source }: { id: string; source: string }) {
  if (source !== 'confirm_interrupt' || item.tool_name !== EXPERT_PLANNING_TOOL) return {};
  const expertPlan = parseAskUserExpertPlan(item.expert_plan);
  const expertNoPlan = parseAskUserExpertNoPlan(item.expert_no_plan);
  return {
    ...(expertPlan && id === `dadezedu-plan:${expertPlan.planId}` && { expertPlan }),
    ...(expertNoPlan && id === `${NO_PLAN_PREFIX}${expertNoPlan.confirmationId}` && { expertNoPlan }),
  };
}

const GOAL_NAMES = ['call_goal', 'callGoal'];

/** Separates what the model says about a call from the arguments that the call runs with. */
export function splitGoal(args: unknown): { goal?: string; shown: unknown } {
  const fields = fieldsOf(args);
  const goalName = GOAL_NAMES.find((name) => typeof fields[name] === 'string');
  if (!goalName) return { shown: args };
  const others = Object.entries(fields).filter(([name]) => name !== goalName);
  return { goal: textOf(fields[goalName]), shown: Object.fromEntries(others) };
}

/** The user approves the whole call, so a command stands alone only if there are no other arguments. */
function callText(args: unknown): string | undefined {
  if (typeof args !== 'object' || args === null) return textOf(args);
  const [[name, value] = [], ...others] = Object.entries(args);
  if (name === undefined) return undefined;
  const command = others.length === 0 && COMMAND_NAMES.includes(name) && textOf(value);
  return command || JSON.stringify(args);
}

/** Whether the arguments, of an approval request or of a tool call, tell what will run. */
export function hasArguments(args: unknown): boolean {
  return callText(splitGoal(args).shown) !== undefined;
}

/** Returns undefined if something else would get the same hash: a call whose arguments are unknown or partly masked. */
function hashOf(toolName: string | undefined, args: unknown): string | undefined {
  const text = JSON.stringify([toolName, args]);
  const isExact = toolName && callText(args) !== undefined && !text.includes(MARK);
  return isExact ? createHash('sha256').update(text).digest('hex') : undefined;
}

export function approvalArguments(raw: unknown): unknown {
  return parseHistoryToolInput(readCardQuestion(raw).toolArgs);
}

/** A call that a card asks about. */
export interface CardCall {
  question: unknown;
  toolCallId: string;
  /** The arguments of the tool call, for a question that comes without any. */
  args?: unknown;
}

/** Whether it is known what will run. */
export function isCallKnown({ question, args }: CardCall): boolean {
  return hasArguments(approvalArguments(question)) || hasArguments(args);
}

/** The answer to a card holds for all of its calls, so the user sees them all, and none of them is remembered. */
export function cardPresentation([first, ...others]: [CardCall, ...CardCall[]]): ApprovalRequest['presentation'] {
  const presentation = approvalPresentation(first);
  if (others.length === 0) {
    return { ...presentation, options: offeredOptions(presentation.options, [presentation.toolName]) };
  }
  const calls = [first, ...others].map((call) => {
    const { title, toolName = title } = approvalPresentation(call);
    return { [toolName]: shownArguments(call) };
  });
  const toolNames = calls.flatMap(Object.keys);
  const isOneTool = new Set(toolNames).size === 1;
  return {
    ...presentation,
    callHash: undefined,
    toolName: isOneTool ? presentation.toolName : undefined,
    commandText: JSON.stringify(calls),
    commandPreview: JSON.stringify(redactSensitiveToolArgs(calls)),
    options: offeredOptions(presentation.options, toolNames),
  };
}

/** Returns the question itself if nothing tells what will run. */
function shownArguments({ question, args }: CardCall): unknown {
  const known = [approvalArguments(question), args].map((each) => splitGoal(each).shown);
  return [...known, readCardQuestion(question).question].find((each) => callText(each) !== undefined);
}

function approvalPresentation(asked: CardCall): ApprovalRequest['presentation'] {
  const { question: raw, toolCallId } = asked;
  const { question, header, skillName, options, ...card } = readCardQuestion(raw);
  const toolName = card.toolName ?? toolNameFromHeader(header);
  const own = splitGoal(approvalArguments(raw));
  const call = splitGoal(asked.args);
  const args = shownArguments(asked);
  const commandText = callText(args);
  const callHash = hashOf(toolName, hasArguments(own.shown) ? own.shown : call.shown);
  // The computer's card has no masks, or the user would approve something else than they see.
  const commandPreview = callText(redactSensitiveToolArgs(args));
  const statedGoal = [commandText, question, textOf(fieldsOf(raw).preview), JSON.stringify(raw)]
    .map(extractCallGoal)
    .find(Boolean);
  const callGoal = own.goal ?? statedGoal ?? call.goal;
  return {
    kind: approvalKind(toolName),
    toolCallId,
    title: header ?? '权限审批',
    ...(commandText && { commandText, commandPreview }),
    ...(callGoal && { callGoal: redactSensitiveToolText(callGoal) }),
    ...(toolName && { toolName }),
    ...(callHash && { callHash }),
    ...(skillName && { skillName }),
    options:
      options.length > 0 ? options.map(({ label, description }) => ({ label, description })) : defaultApprovalOptions(),
  };
}

/** Formats a diagnostic log line for a question received from the agent. */
export function describeQuestion({ requestId, sequence, eventType, status, isFinal, data }: E2aResponseFrame): string {
  const questions = Array.isArray(data.questions) ? data.questions : [];
  const fields = {
    request_id: requestId,
    sequence,
    event_type: eventType,
    source: data.source,
    approval_id: data.request_id,
    tool_call_id: readCardQuestion(questions[0]).toolCallId,
    question_count: questions.length,
    status,
    is_final: isFinal,
  };
  const pairs = Object.entries(fields).map(([name, value]) => `${name}=${String(value ?? '') || '(empty)'}`);
  return `[GUI_AGENT_DIAG] phase=DESKTOP_FRAMEWORK_RECEIVED ${pairs.join(' ')}`;
}
