import type { ChatStreamEvent } from '#shared/chat/events';
import type { Fields } from '#shared/lib/fields';

/** One request of the user, from its sending to its end, on however many streams the agent answers it. */
export interface Turn {
  readonly conversationId: string;
  /** The id of the turn's first request. */
  readonly runId: string;
  /** What each request of the turn repeats: the conversation, its folder, the model. */
  readonly params: Fields;
  readonly metadata: Fields;
  /** Gives up the sending. */
  readonly cancellation: AbortController;
  state: 'sending' | 'running' | 'ended';
  /** Requests that the agent has not finished answering. */
  readonly openStreams: Set<string>;
  /** The request whose stream last brought answer text: the end of that stream only repeats it. */
  spokenStream?: string;
  /** An error after which the agent went on; it counts when the turn then ends without an answer. */
  reportedError?: TurnError;
}

type Untagged<E> = E extends unknown ? Omit<E, 'conversationId' | 'runId' | 'seq'> : never;

/** An event without the marks of the turn that it belongs to. */
export type TurnContent = Untagged<ChatStreamEvent>;
export type TurnError = Extract<TurnContent, { type: 'error' }>;
export type TurnEnd = Extract<TurnContent, { type: 'done' | 'error' | 'aborted' }>;
