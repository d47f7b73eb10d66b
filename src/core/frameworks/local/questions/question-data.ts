import { extractCallGoal } from '#shared/chat/approval-goal';
import type { ApprovalOption, ApprovalRequest, AskUserOption, AskUserQuestion } from '#shared/chat/questions';
import { type Fields, fieldsOf, itemsOf, textOf } from '#shared/lib/fields';
import { EXPERT_PLANNING_TOOL, parseAskUserExpertNoPlan, parseAskUserExpertPlan } from '../experts/expert-results.ts';
import type { E2aResponseFrame } from '../link/frames.ts';
import { parseHistoryToolInput } from '../records/records.ts';
import { redactSensitiveToolArgs, redactSensitiveToolText } from '../records/redaction.ts';

/** The tool call details shown in an approval request. */
export interface ToolCallPurpose {
  commandText?: string;
  callGoal?: string;
}

const REFUSAL = '拒绝';

/** Id prefix of the interrupt that asks how to continue when no expert team was found. */
export const NO_PLAN_PREFIX = 'dadezedu-no-plan:';

const MULTI_SELECT_KEYS = ['multi_select', 'multiSelect', 'multiple', 'allow_multiple', 'allowMultiple', 'multi'];
const COMMAND_TOOL = /command|shell|terminal|bash|exec/i;

export function isRefusal(label: string): boolean {
  return label.startsWith(REFUSAL) || /^(?:deny|reject)\b/i.test(label);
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
    { label: '本次允许', description: '仅本次授权执行' },
    { label: '会话内记住', description: '本次会话内自动放行同类操作' },
    { label: '永久记住', description: '写回磁盘，所有会话均自动放行' },
    { label: REFUSAL, description: '拒绝执行此工具' },
  ];
}

function parseApprovalOptions(raw: unknown): ApprovalOption[] {
  return itemsOf(raw).flatMap((option) => {
    const label = textOf(option.label) ?? textOf(option.value);
    const description = textOf(option.description);
    return label ? [{ label, ...(description && { description }) }] : [];
  });
}

/** Attaches expert plan data to a question only if the plan's id matches the interrupt. */
export function parseAskUserQuestions(raw: unknown, interrupt: { id: string; source: string }): AskUserQuestion[] {
  return itemsOf(raw).flatMap((item) => {
    const question = textOf(item.question);
    const header = textOf(item.header);
    if (!question) return [];
    return [
      {
        question,
        ...(header && { header }),
        options: parseAskUserOptions(item.options),
        multiSelect: MULTI_SELECT_KEYS.some((key) => item[key] === true),
        ...expertSubject(item, interrupt),
      },
    ];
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

function parseAskUserOptions(raw: unknown): AskUserOption[] {
  return itemsOf(raw).flatMap((option) => {
    const value = textOf(option.value);
    const label = textOf(option.label) ?? value;
    const description = textOf(option.description);
    return label ? [{ label, ...(value && { value }), ...(description && { description }) }] : [];
  });
}

export function toolCallPurpose(redactedArgs: unknown): ToolCallPurpose {
  const { call_goal, callGoal, ...args } = fieldsOf(redactedArgs);
  const command = textOf(args.command) ?? textOf(args.cmd) ?? textOf(args.script);
  return {
    // The user approves the whole call, so other arguments are shown with the command.
    commandText: command && Object.keys(args).length > 1 ? JSON.stringify(args) : command,
    callGoal: textOf(call_goal) ?? textOf(callGoal),
  };
}

function approvalArguments(raw: unknown): unknown {
  const item = fieldsOf(raw);
  return redactSensitiveToolArgs(parseHistoryToolInput(item.tool_args ?? item.toolArgs));
}

/** Returns the text of the arguments that an approval request names itself. */
export function approvalCommand(raw: unknown): string | undefined {
  const args = approvalArguments(raw);
  if (typeof args !== 'object' || args === null) return textOf(args);
  const hasMore = Object.keys(args).some((key) => key !== 'call_goal' && key !== 'callGoal');
  return toolCallPurpose(args).commandText ?? (hasMore ? JSON.stringify(args) : undefined);
}

/** `seen` holds the tool call's details if the call was streamed before its approval request. */
export function approvalPresentation(
  raw: unknown,
  toolCallId: string,
  seen: ToolCallPurpose = {},
): ApprovalRequest['presentation'] {
  const item = fieldsOf(raw);
  const args = approvalArguments(item);
  const toolName = textOf(item.tool_name) ?? textOf(item.toolName) ?? toolNameFromHeader(textOf(item.header));
  const skillName = textOf(item.skill_name) ?? textOf(item.skillName);
  const question = redactSensitiveToolText(textOf(item.question) ?? '');
  const commandText = approvalCommand(item) ?? seen.commandText ?? question;
  const preview = redactSensitiveToolText(textOf(item.preview) ?? '');
  const wholeQuestion = JSON.stringify(redactSensitiveToolArgs({ ...item, tool_args: args }));
  const callGoal = [commandText, question, preview, wholeQuestion].map(extractCallGoal).find(Boolean) ?? seen.callGoal;
  const options = parseApprovalOptions(item.options);
  return {
    kind: approvalKind(toolName),
    toolCallId,
    title: textOf(item.header) ?? '权限审批',
    ...(commandText && { commandText, commandPreview: commandText }),
    ...(callGoal && { callGoal }),
    ...(toolName && { toolName }),
    ...(skillName && { skillName }),
    options: options.length > 0 ? options : defaultApprovalOptions(),
  };
}

export function approvalToolCallId(raw: unknown): string | undefined {
  const item = fieldsOf(raw);
  return textOf(item.tool_call_id) ?? textOf(item.toolCallId);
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
    tool_call_id: approvalToolCallId(questions[0]),
    question_count: questions.length,
    status,
    is_final: isFinal,
  };
  const pairs = Object.entries(fields).map(([name, value]) => `${name}=${String(value ?? '') || '(empty)'}`);
  return `[GUI_AGENT_DIAG] phase=DESKTOP_FRAMEWORK_RECEIVED ${pairs.join(' ')}`;
}
