import type { RemoteAnswer, ReportAskUserQuestion } from '#core/reports';
import type { AskUserAnswer, AskUserPrompt } from '#shared/chat/questions';

/** Matches the phone's answers by the ids that the questions were reported under, or else by position. */
export function remoteAnswersToAskUser(
  { prompt, reportQuestions }: { prompt: AskUserPrompt; reportQuestions: ReportAskUserQuestion[] },
  { answers }: RemoteAnswer,
): AskUserAnswer[] {
  const toAnswer = (question: string, given: RemoteAnswer['answers'][number] | undefined) => ({
    question,
    selected_options: given?.selected_options ?? [],
    ...(given?.custom_text && { custom_input: given.custom_text }),
  });
  if (reportQuestions.length === 0) return prompt.questions.map(({ question }, i) => toAnswer(question, answers[i]));
  return reportQuestions.map(({ question, question_id }) =>
    toAnswer(
      question,
      answers.find((answer) => answer.question_id === question_id),
    ),
  );
}
