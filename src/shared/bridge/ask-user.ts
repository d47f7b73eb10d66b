/*
 * Types the calls that list the prompts and settle one with all its answers together.
 */
import type { AskUserAnswer, AskUserPrompt } from '../chat/questions.ts';
import { operation } from './define.ts';

export const askUser = {
  list: operation<() => Promise<AskUserPrompt[]>>(),
  resolve: operation<(promptId: string, answers: AskUserAnswer[]) => Promise<void>>(),
};
