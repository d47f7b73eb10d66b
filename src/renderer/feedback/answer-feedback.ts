import type { FeedbackVote } from '#shared/bridge/feedback';
import { fieldsOf } from '#shared/lib/fields';
import type { PageStorage } from '../store/page-storage.ts';

export type AnswerVote = FeedbackVote['likeOrDislike'];

const ANSWER_FEEDBACK_STORAGE_KEY = 'zarn.answer-feedback';

export function readAnswerFeedback(storage: PageStorage, answerKey: string): AnswerVote | undefined {
  try {
    const vote = readVotes(storage)[answerKey];
    return vote === 'LIKE' || vote === 'DISLIKE' ? vote : undefined;
  } catch {
    return undefined;
  }
}

export function writeAnswerFeedback(storage: PageStorage, answerKey: string, vote: AnswerVote): void {
  changeVotes(storage, (votes) => ({ ...votes, [answerKey]: vote }));
}

export function clearAnswerFeedback(storage: PageStorage, answerKey: string): void {
  changeVotes(storage, ({ [answerKey]: _cleared, ...votes }) => votes);
}

type Votes = Record<string, unknown>;

function changeVotes(storage: PageStorage, change: (votes: Votes) => Votes): void {
  try {
    storage.setItem(ANSWER_FEEDBACK_STORAGE_KEY, JSON.stringify(change(readVotes(storage))));
  } catch {
    // Leave unreadable storage untouched.
  }
}

function readVotes(storage: PageStorage): Votes {
  return fieldsOf(JSON.parse(storage.getItem(ANSWER_FEEDBACK_STORAGE_KEY) ?? '{}')) as Votes;
}
