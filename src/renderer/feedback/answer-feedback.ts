import type { FeedbackVote } from '#shared/bridge/feedback';
import { fieldsOf } from '#shared/lib/fields';
import { type PageStorage, readStored, writeStored } from '../store/page-storage.ts';

export type AnswerVote = FeedbackVote['likeOrDislike'];

export const ANSWER_FEEDBACK_STORAGE_KEY = 'zarn.answer-feedback';

export function readAnswerFeedback(storage: PageStorage, answerKey: string): AnswerVote | undefined {
  const vote = readVotes(storage)[answerKey];
  return vote === 'LIKE' || vote === 'DISLIKE' ? vote : undefined;
}

export function writeAnswerFeedback(storage: PageStorage, answerKey: string, vote: AnswerVote): void {
  changeVotes(storage, (votes) => ({ ...votes, [answerKey]: vote }));
}

export function clearAnswerFeedback(storage: PageStorage, answerKey: string): void {
  changeVotes(storage, ({ [answerKey]: _cleared, ...votes }) => votes);
}

type Votes = Record<string, unknown>;

function changeVotes(storage: PageStorage, change: (votes: Votes) => Votes): void {
  writeStored(storage, ANSWER_FEEDBACK_STORAGE_KEY, change(readVotes(storage)));
}

function readVotes(storage: PageStorage): Votes {
  return fieldsOf(readStored(storage, ANSWER_FEEDBACK_STORAGE_KEY));
}
