import type { ChatRun } from './run.ts';

export declare function userMessageIdForRunId(runId: string): string;
export declare function assistantMessageIdForRunId(runId: string): string;
export declare function assistantIdForRun(run: ChatRun): string | undefined;
/** The id of the question that an answer's id belongs to. */
export declare function userIdSiblingOfAssistant(assistantId: string): string | undefined;
/** Further messages of one answer have the same id with "#" and a suffix. */
export declare function baseMessageId(id: string): string;
