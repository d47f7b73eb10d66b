import { operation } from './define.ts';

export interface FeedbackSubmission {
  type: string;
  content: string;
  tags: string[];
  srcChannel?: string;
  /** ISO time. */
  datetime?: string;
  /** The same time as a string of epoch milliseconds. */
  timestamp?: string;
  contactInfo?: string;
  /** The turn that the feedback refers to. */
  sessionId?: string;
  interactionId?: string;
  problemOneLevel?: string;
  problemSecondLevel?: string;
  logScope: FeedbackLogScope;
  attachments?: FeedbackAttachment[];
  agentInfo?: { agentId?: string };
}

/** How many days of logs to attach. */
export type FeedbackLogScope = 'NONE' | 'ONE_DAY' | 'THREE_DAYS' | 'SEVEN_DAYS';

export interface FeedbackAttachment {
  name: string;
  mime: string;
  /** Base64-encoded. */
  data: string;
}

export const FEEDBACK_TEXT_MAX_CHARS = 512;
export const FEEDBACK_ATTACHMENT_MAX_COUNT = 4;
export const FEEDBACK_ATTACHMENT_MAX_BYTES = 10 * 1024 * 1024;
export const FEEDBACK_ATTACHMENT_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp', 'image/bmp'];

/** A temporary, pre-authorized upload URL. */
export interface FeedbackUploadTarget {
  uploadUrl?: string;
  uploadHeaders?: { name: string; value: string }[];
}

export interface FeedbackSubmitResult extends FeedbackUploadTarget {
  feedbackId?: string;
  attachmentUploadList?: FeedbackUploadTarget[];
  /** Message to show to the user. */
  toast?: string;
}

/** The user's rating of an answer. */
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
  /** Cursor of the next page. */
  next?: string;
  feedbackList: unknown[];
}

export const feedback = {
  /** Resolves once the service accepts the feedback. Logs and images are uploaded in the background. */
  submit: operation<(submission: FeedbackSubmission) => Promise<FeedbackSubmitResult>>(),
  like: operation<(vote: FeedbackVote) => Promise<void>>(),
  initial: operation<() => Promise<FeedbackFormConfig>>(),
  list: operation<(query?: { limit?: number; start?: string; type?: string }) => Promise<FeedbackPage>>(),
  detail: operation<(feedbackId: string) => Promise<unknown>>(),
  /** Marks the service's reply as read. */
  receipt: operation<(feedbackId: string) => Promise<void>>(),
  remove: operation<(feedbackId: string) => Promise<void>>(),
};
