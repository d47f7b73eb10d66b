import type { RemoteAnswer, ReportAskUserQuestion } from '#core/reports';
import type { AskUserAnswer, AskUserPrompt } from '#shared/chat/questions';

/**
 * Matches the phone's answers by the ids that the questions were reported under, or else by position. The agent gets its
 * questions back as it asked them, not as the phone shows them.
 */
export function remoteAnswersToAskUser(
  { prompt, reportQuestions }: { prompt: AskUserPrompt; reportQuestions: ReportAskUserQuestion[] },
  { answers }: RemoteAnswer,
): AskUserAnswer[] {
  return prompt.questions.map(({ question }, index) => {
    const id = reportQuestions[index]?.question_id;
    const given = id ? answers.find((answer) => answer.question_id === id) : answers[index];
    return {
      question,
      selected_options: given?.selected_options ?? [],
      ...(given?.custom_text && { custom_input: given.custom_text }),
    };
  });
}
