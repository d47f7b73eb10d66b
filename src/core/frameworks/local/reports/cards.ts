import { parseReportAskUserQuestions, type ReportAskUserQuestion } from '#core/reports';
import type { ApprovalRequest } from '#shared/chat/questions';
import { isFields } from '#shared/lib/fields';
import { visibleText } from '#shared/lib/visible-text';
import { maskLongSecrets } from '../records/redaction.ts';

/** Returns what other devices show of a question. The options' labels stay as they are, since they are the answer. */
function shownElsewhere(question: ReportAskUserQuestion): ReportAskUserQuestion {
  const { header, question: text, tool } = question;
  const shown = mapTexts(maskLongSecrets({ question: text, ...(header && { header }), ...(tool && { tool }) }));
  return { ...question, ...(shown as Partial<ReportAskUserQuestion>) };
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
  return questions.map((question) => ({
    ...shownElsewhere(question),
    question_id: presentation.toolCallId ?? question.question_id,
    options: question.options.length > 0 ? question.options : presentation.options,
  }));
}

/** Names the answer to an approval that had no question to report. */
export function approvalStandInQuestion({ id, presentation }: ApprovalRequest): ReportAskUserQuestion {
  return { question_id: presentation.toolCallId ?? id, question: presentation.title, multi_select: false, options: [] };
}
