import type {
  ChatBlock,
  FileBlock,
  ReferenceItem,
  TimelineSegment,
  ToolStatus,
  TurnTimelineEntry,
} from '#shared/chat/chat';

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
  syncInteractionId: string;
  text = '';
  reasoning = '';
  readonly tools: CloudToolRecord[] = [];
  readonly timeline: TurnTimelineEntry[] = [];
  /** In the order in which their downloads ended. */
  readonly files: FileBlock[] = [];
  readonly pendingDownloads: Promise<void>[] = [];
  readonly seenFileIds = new Set<string>();
  readonly references: ReferenceItem[] = [];
  readonly seenReferences = new Set<string>();
  /** The final reply has arrived, and the turn only waits for its files. */
  finalized = false;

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
    for (const { id, name, status, input, output, displayName } of this.tools) {
      const call = {
        toolName: name,
        toolCallId: id,
        toolStatus: status === 'running' ? 'completed' : status,
        ...(status === 'failed' && { isError: true as const }),
      } as const;
      blocks.push({
        type: 'tool_use',
        ...call,
        ...(input !== undefined && { toolInput: input }),
        ...(displayName && { displayName }),
      });
      if (output !== undefined) blocks.push({ type: 'tool_result', ...call, toolOutput: output });
    }
    return blocks;
  }
}
