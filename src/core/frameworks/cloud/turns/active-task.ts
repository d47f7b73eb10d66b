import type {
  ChatBlock,
  ChatMessage,
  FileBlock,
  ReferenceItem,
  TimelineSegment,
  ToolStatus,
  TurnTimelineEntry,
} from '#shared/chat/chat';

interface ReplyFile {
  /** Until the file is here, it is as the cloud names it. */
  block: FileBlock;
  /** Set until the file is here or has failed. */
  arrival?: Promise<void>;
}

export interface CloudToolRecord {
  id: string;
  name: string;
  status: ToolStatus;
  input?: unknown;
  output?: string;
  displayName?: string;
}

/** One running turn. */
export class CloudActiveTask {
  readonly conversationId: string;
  readonly sessionId: string;
  /** Also the run id of the turn's events. */
  readonly taskId: string;
  readonly startedAt = Date.now();
  /** 0 until the first reply. */
  lastFrameAt = 0;
  /** How long the computer has slept since the start. */
  sleptMs = 0;
  syncInteractionId: string;
  text = '';
  reasoning = '';
  readonly tools: CloudToolRecord[] = [];
  readonly timeline: TurnTimelineEntry[] = [];
  /** In the agent's order. */
  readonly files: ReplyFile[] = [];
  readonly seenFileIds = new Set<string>();
  readonly references: ReferenceItem[] = [];
  readonly seenReferences = new Set<string>();
  /** The final reply has arrived, and the turn only waits for its files. */
  finalized = false;
  /** A final status has said that the answer is complete. More of it may still follow. */
  isReportedComplete = false;

  constructor(conversationId: string, sessionId: string, taskId: string) {
    this.conversationId = conversationId;
    this.sessionId = sessionId;
    this.taskId = taskId;
    this.syncInteractionId = taskId;
  }

  pushTimelineSegment(kind: TimelineSegment['kind'], text: string, replace: boolean): void {
    const last = this.timeline.at(-1);
    if (last?.kind === kind)
      this.timeline[this.timeline.length - 1] = { ...last, text: replace ? text : last.text + text };
    else this.timeline.push({ kind, key: `${kind}-${this.timeline.length}`, text });
  }

  addTool(tool: CloudToolRecord): CloudToolRecord {
    this.tools.push(tool);
    this.timeline.push({ kind: 'tool', key: `tool-${tool.id}`, toolId: tool.id });
    return tool;
  }

  /** The blocks that come before the answer's text and files. */
  leadingBlocks(): ChatBlock[] {
    const blocks: ChatBlock[] = [];
    if (this.timeline.length > 0) blocks.push({ type: 'timeline', timeline: [...this.timeline] });
    if (this.reasoning) blocks.push({ type: 'thinking', text: this.reasoning });
    for (const tool of this.tools) {
      blocks.push(...toolBlocks({ ...tool, status: tool.status === 'running' ? 'completed' : tool.status }));
    }
    return blocks;
  }

  /** The unfinished answer, in the order in which it came. Undefined while there is none. */
  answerSoFar(): ChatMessage | undefined {
    const { conversationId, taskId, startedAt, syncInteractionId, references, files } = this;
    const content = this.timeline.flatMap((entry): ChatBlock[] => {
      if (entry.kind === 'thinking' || entry.kind === 'text') return [{ type: entry.kind, text: entry.text }];
      const tool = this.tools.find(({ id }) => entry.kind === 'tool' && id === entry.toolId);
      if (!tool) return [];
      // Without a result, the tool would count as still running.
      return toolBlocks(tool.status === 'running' ? tool : { ...tool, output: tool.output ?? '' });
    });
    const blocks = [...content, ...files.flatMap(({ block, arrival }) => (arrival ? [] : block))];
    if (blocks.length === 0) return undefined;
    return {
      id: `${taskId}:assistant`,
      conversationId,
      role: 'assistant',
      blocks,
      createdAt: startedAt,
      syncInteractionId,
      outcome: 'open',
      ...(references.length > 0 && { references: [...references] }),
    };
  }
}

function toolBlocks({ id, name, status, input, output, displayName }: CloudToolRecord): ChatBlock[] {
  const call = {
    toolName: name,
    toolCallId: id,
    toolStatus: status,
    ...(status === 'failed' && { isError: true as const }),
  };
  const use = { ...(input !== undefined && { toolInput: input }), ...(displayName && { displayName }) };
  const blocks: ChatBlock[] = [{ type: 'tool_use', ...call, ...use }];
  if (output !== undefined) blocks.push({ type: 'tool_result', ...call, toolOutput: output });
  return blocks;
}
