import { parseReportAskUserQuestions, type ReportAskUserQuestion } from '#core/reports';
import type { ApprovalRequest } from '#shared/chat/questions';
import { isFields } from '#shared/lib/fields';
import { parseHistoryToolInput } from '../records/records.ts';
import { redactSensitiveToolArgs } from '../records/redaction.ts';

/** Arguments that arrive as JSON text are parsed first, so that their secret members are recognised by name. */
function redactQuestions(raw: unknown): unknown {
  if (!Array.isArray(raw)) return [];
  return raw.map((item: unknown) =>
    isFields(item)
      ? redactSensitiveToolArgs({ ...item, tool_args: parseHistoryToolInput(item.tool_args ?? item.toolArgs) })
      : item,
  );
}

export function promptReportQuestions(interruptId: string, raw: unknown): ReportAskUserQuestion[] {
  return parseReportAskUserQuestions(interruptId, redactQuestions(raw), { idStrategy: 'interrupt-index' });
}

export function approvalReportQuestions({ id, presentation }: ApprovalRequest, raw: unknown): ReportAskUserQuestion[] {
  const questions = parseReportAskUserQuestions(id, redactQuestions(raw), { idStrategy: 'tool-call', firstOnly: true });
  return questions.map((question) => ({
    ...question,
    question_id: presentation.toolCallId ?? question.question_id,
    options: question.options.length > 0 ? question.options : presentation.options,
  }));
}

/** Names the answer to an approval that had no question to report. */
export function approvalStandInQuestion({ id, presentation }: ApprovalRequest): ReportAskUserQuestion {
  return { question_id: presentation.toolCallId ?? id, question: presentation.title, multi_select: false, options: [] };
}
