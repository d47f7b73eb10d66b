/** Record types of a local agent turn, used both in the stream and in the history. */
export type AgentRecordType =
  | 'chat.user'
  | 'chat.reasoning'
  | 'chat.delta'
  | 'chat.tool_call'
  | 'chat.tool_result'
  | 'chat.file'
  | 'chat.compaction'
  /** These three end a turn. */
  | 'chat.final'
  | 'chat.error'
  | 'chat.aborted';

/** The result of a tool call that was interrupted. */
export const CANCELLED_TOOL_RESULT = '[cancelled]';

export interface AgentToolCall {
  name: string;
  tool_call_id: string;
  arguments: unknown;
}

export interface AgentFile {
  name: string;
  path: string;
}

export interface AgentRecord {
  /** The turn's request id, followed by ":user" for the user message, or by ":assistant#b" and the record number. */
  id: string;
  role: 'user' | 'assistant';
  /** Seconds since the epoch, with fractions. */
  timestamp: number;
  event_type: AgentRecordType;
  content?: string;
  /** The id of the team member who produced the record. */
  member_name?: string;
  tool_call?: AgentToolCall;
  tool_name?: string;
  tool_call_id?: string;
  result?: string;
  is_error?: boolean;
  /** Tool-specific structured output. */
  raw_output?: object;
  files?: AgentFile[];
  /** Token counts before and after a context compaction. */
  compact_metadata?: object;
}
