import { type CardCall, cardPresentation } from '#core/frameworks';
import { buildReportAskUserAnswers, type ReportAskUserAnswer } from '#core/reports';
import type { ApprovalRequest, AskUserAnswer, AskUserPrompt } from '#shared/chat/questions';
import type { MobileHitlQuestion, SignalOf } from './signals.ts';

const APPROVAL_LIFETIME_MS = 24 * 60 * 60 * 1000;

export function mobileHitlToApproval(signal: SignalOf<'hitl-approval'>, conversationId: string): ApprovalRequest {
  const calls = signal.questions.map((question) => ({
    question,
    toolCallId: question.tool_call_id ?? signal.interruptId,
  }));
  const now = Date.now();
  return {
    id: signal.interruptId,
    conversationId,
    status: 'pending',
    createdAtMs: now,
    expiresAtMs: now + APPROVAL_LIFETIME_MS,
    origin: 'mobile-mirror',
    presentation: cardPresentation(calls as [CardCall, ...CardCall[]]),
  };
}

export function mobileHitlToAskUserPrompt(signal: SignalOf<'hitl-ask'>, conversationId: string): AskUserPrompt {
  return {
    id: signal.interruptId,
    conversationId,
    status: 'pending',
    questions: signal.questions.map(({ question, header, options, multi_select }) => ({
      question,
      ...(header && { header }),
      options,
      multiSelect: multi_select,
    })),
    createdAtMs: Date.now(),
    origin: 'mobile-mirror',
  };
}

/** Returns one entry for each question of the card, in its order. */
export function buildMobileInvokeRspAnswers(
  questions: MobileHitlQuestion[],
  answers: AskUserAnswer[],
): ReportAskUserAnswer[] {
  const given = buildReportAskUserAnswers(questions, answers);
  return questions.map(
    ({ question_id }) =>
      given.find((answer) => answer.question_id === question_id) ?? { question_id, selected_options: [] },
  );
}
