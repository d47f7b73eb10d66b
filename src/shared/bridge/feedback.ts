import { operation } from './define.ts';

/** What the user tells the maker of the application. */
export interface FeedbackSubmission {
  type: string;
  content: string;
  tags: string[];
  srcChannel?: string;
  /** ISO time. */
  datetime?: string;
  /** The same moment in epoch milliseconds, as text. */
  timestamp?: string;
  contactInfo?: string;
  /** The turn that this is about. */
  sessionId?: string;
  interactionId?: string;
  problemOneLevel?: string;
  problemSecondLevel?: string;
  logScope: FeedbackLogScope;
  attachments?: FeedbackAttachment[];
  agentInfo?: { agentId?: string };
}

/** How many days of the log go with a feedback. */
export type FeedbackLogScope = 'NONE' | 'ONE_DAY' | 'THREE_DAYS' | 'SEVEN_DAYS';

export interface FeedbackAttachment {
  name: string;
  mime: string;
  /** In base64. */
  data: string;
}

export const FEEDBACK_TEXT_MAX_CHARS = 512;
export const FEEDBACK_ATTACHMENT_MAX_COUNT = 4;
export const FEEDBACK_ATTACHMENT_MAX_BYTES = 10 * 1024 * 1024;
export const FEEDBACK_ATTACHMENT_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp', 'image/bmp'];

/** Where the service takes a file, for a while and without further credentials. */
export interface FeedbackUploadTarget {
  uploadUrl?: string;
  uploadHeaders?: { name: string; value: string }[];
}

export interface FeedbackSubmitResult extends FeedbackUploadTarget {
  feedbackId?: string;
  attachmentUploadList?: FeedbackUploadTarget[];
  /** For the user. */
  toast?: string;
}

/** What the user thinks of an answer. */
export interface FeedbackVote {
  sessionId: string;
  messageId: string;
  likeOrDislike: 'LIKE' | 'DISLIKE';
  intent?: string;
  interactionId?: string;
  dialogId?: string;
  /** The question and the answer. */
  query?: string;
  answer?: string;
}

export interface FeedbackFormConfig {
  feedbackReplyFlag?: string;
  feedbackTypeConfig?: string[];
  feedbackCatetoryList?: unknown[];
}

export interface FeedbackPage {
  total: number;
  /** Where the next page starts. */
  next?: string;
  feedbackList: unknown[];
}

export const feedback = {
  /** Answers as soon as the service has taken the feedback; logs and pictures follow. */
  submit: operation<(submission: FeedbackSubmission) => Promise<FeedbackSubmitResult>>(),
  like: operation<(vote: FeedbackVote) => Promise<void>>(),
  initial: operation<() => Promise<FeedbackFormConfig>>(),
  list: operation<(query?: { limit?: number; start?: string; type?: string }) => Promise<FeedbackPage>>(),
  detail: operation<(feedbackId: string) => Promise<unknown>>(),
  /** Tells the service that the user has seen its reply. */
  receipt: operation<(feedbackId: string) => Promise<void>>(),
  remove: operation<(feedbackId: string) => Promise<void>>(),
};
