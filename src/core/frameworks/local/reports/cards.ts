import { parseReportAskUserQuestions, type ReportAskUserQuestion } from '#core/reports';
import type { ApprovalRequest } from '#shared/chat/questions';
import { type Fields, isFields, itemsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { visibleText } from '#shared/lib/visible-text';
import { maskLongSecrets } from '../records/redaction.ts';

/** What the answer names. */
const ANSWERED = ['question_id', 'questionId', 'tool_call_id', 'toolCallId', 'options'];

/** Returns a question as other devices show it. What they answer with stays as it is. */
export function shownElsewhere<Question extends object>(question: Question): Question {
  const answered = Object.entries(question).filter(([name]) => ANSWERED.includes(name));
  return { ...(mapTexts(maskLongSecrets(question)) as Question), ...Object.fromEntries(answered) };
}

function mapTexts(value: unknown): unknown {
  if (typeof value === 'string') return visibleText(value);
  if (Array.isArray(value)) return value.map(mapTexts);
  if (!isFields(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [visibleText(name), mapTexts(member)]));
}

export function promptReportQuestions(interruptId: string, raw: unknown): ReportAskUserQuestion[] {
  return parseReportAskUserQuestions(interruptId, raw, { idStrategy: 'interrupt-index' }).map(shownElsewhere);
}

export function approvalReportQuestions({ id, presentation }: ApprovalRequest, raw: unknown): ReportAskUserQuestion[] {
  const questions = parseReportAskUserQuestions(id, raw, { idStrategy: 'tool-call', firstOnly: true });
  const isOneCall = itemsOf(raw).length === 1;
  const isOffered = ({ label }: { label: string }) => presentation.options.some((option) => option.label === label);
  return questions.map((question) => ({
    ...shownElsewhere(withAllCalls(question, presentation.commandText, isOneCall)),
    question_id: presentation.toolCallId ?? question.question_id,
    options: question.options.length > 0 ? question.options.filter(isOffered) : presentation.options,
  }));
}

/**
 * The answer allows all calls of the card. Other devices show the arguments of one, so the text has what is missing there.
 */
function withAllCalls(question: ReportAskUserQuestion, commandText = '', isOneCall: boolean): ReportAskUserQuestion {
  if (isOneCall && (question.tool?.tool_args || question.question.includes(commandText))) return question;
  const calls = isOneCall ? commandText : itemsOf(parseJson(commandText)).map(describeCall).join('\n');
  return { ...question, question: `${question.question}\n${calls}`, tool: isOneCall ? question.tool : undefined };
}

/** A call of several is its arguments under the name of its tool. */
function describeCall(call: Fields): string {
  return Object.entries(call)
    .map(([name, args]) => `${name}: ${typeof args === 'string' ? args : JSON.stringify(args)}`)
    .join();
}

/** Names the answer to an approval that had no question to report. */
export function approvalStandInQuestion({ id, presentation }: ApprovalRequest): ReportAskUserQuestion {
  return { question_id: presentation.toolCallId ?? id, question: presentation.title, multi_select: false, options: [] };
}
