/*
 * Routes each reply frame to the running turn it belongs to and applies its content there. A frame
 * is first checked against ended tasks, then matched by session or task id, and its errors, status
 * updates and artifacts are handled in that order. Artifact parts change the task's text,
 * reasoning, references, tools or files, and the matching events and report calls follow. Ending a
 * turn is left to `RunningTurns`, which also reads the `lastFrameAt` and `isReportedComplete` set
 * here.
 */
import type { TimelineSegment } from '#shared/chat/chat';
import { isTodoToolName } from '#shared/chat/todo-list';
import { type Fields, fieldsOf, firstText, idOf, isFields, itemsOf } from '#shared/lib/fields';
import {
  type AgentResponseFrame,
  cloudInboundTaskId,
  gatewayErrorOf,
  hasRpcBody,
  isRpcError,
  rpcContentOf,
} from '../client/frames.ts';
import type { CloudActiveTask } from './active-task.ts';
import {
  type StepInfoCommand,
  extractReferenceItems,
  extractStepInfoCommands,
  joinTextParts,
  stepInfoToolOutput,
  stripCloudStatusPrefix,
} from './data-parts.ts';
import { type ReplyFileDeps, handleFilePart } from './reply-files.ts';
import { CLOUD_TASK_GATEWAY_FAILED_TEXT } from './running-turns.ts';

/** Turns the cloud agent's replies into changes of the running turns and into their events. */
export class ReplyMapping {
  readonly #deps: ReplyFileDeps;
  /**
   * Shared by all turns of this instance, so tool ids such as `step-1` and `step-2` don't repeat
   * from one turn to the next.
   */
  #stepInfoSeq = 0;

  constructor(deps: ReplyFileDeps) {
    this.#deps = deps;
  }

  handleCloudMessage(frame: AgentResponseFrame): void {
    const { turns, store, emit } = this.#deps;
    const content = rpcContentOf(frame);
    const rpcId = firstText(content?.id);
    const taskId = rpcId ?? cloudInboundTaskId(frame);
    // Must come before the lookup by session. A late reply to an ended task would otherwise match
    // the conversation's next turn. Both ids are tested because the body and the frame can name
    // different ones.
    if (turns.isDropped(taskId) || turns.isDropped(firstText(frame.taskId))) return;

    const sessionId = firstText(frame.sessionId);
    const named = turns.withTaskId(taskId) ?? turns.withTaskId(firstText(frame.taskId));
    // The session decides if the store knows it, and the task id only fills in when it doesn't.
    const conversationId = (sessionId && store.findBySessionId(sessionId)?.id) || named?.conversationId;
    const task = turns.of(conversationId);

    const errorMessage = gatewayErrorOf(frame);
    if (errorMessage && task) return turns.fail(task, CLOUD_TASK_GATEWAY_FAILED_TEXT, { errorMessage });

    if (!content || !hasRpcBody(content)) {
      // A frame without a body still counts as a sign of life and postpones the idle timeout.
      if (task) task.lastFrameAt = Date.now();
      // Once a conversation is known, only its own turn may end here, even if that means none
      // does.
      const ending = conversationId ? task : this.#onlyTurn(sessionId, taskId);
      if (frame.isFinal === true && ending) void turns.finalize(ending);
      return;
    }
    if (!conversationId || !task) return;
    task.lastFrameAt = Date.now();

    const { error } = content;
    const result = fieldsOf(content.result);
    if (isRpcError(error)) {
      turns.fail(task, firstText(error.message) ?? idOf(error.code) ?? CLOUD_TASK_GATEWAY_FAILED_TEXT);
    } else if (result.kind === 'status-update') {
      const { state = 'completed', message } = fieldsOf(result.status);
      const isFinal = result.final === true || frame.isFinal === true;
      // Doesn't end the turn. It lets a later `fail`, such as one for a closed connection,
      // finalize the turn if there is an answer so far.
      if (isFinal && state === 'completed') task.isReportedComplete = true;
      const parts = itemsOf(fieldsOf(message).parts);
      const text = parts.map((part) => (part.kind === 'text' && firstText(part.text)) || '').join('');
      if (text) emit({ type: 'status', conversationId, runId: task.taskId, text });
    } else if (result.kind === 'artifact-update' && isFields(result.artifact)) {
      store.touch(conversationId);
      // The text of a repeated final update would be appended twice.
      const skipsText = task.finalized && result.final === true;
      const append = result.append === true;
      const parts = itemsOf(result.artifact.parts);
      // Without `append`, each text counts as the whole answer. Handled separately, "Hello " and
      // "world" would leave just "world", so such parts are joined first.
      for (const part of append ? parts : joinTextParts(parts)) this.#handlePart(task, part, append, skipsText);
      // Runs after the parts, so that files added by this frame are among the downloads that
      // finalizing waits for.
      if (result.final === true || frame.isFinal === true) void turns.finalize(task);
    }
  }

  /** Queries share the socket. Their final frames name a session or task of their own and must not end a turn. */
  #onlyTurn(sessionId: string | undefined, taskId: string | undefined): CloudActiveTask | undefined {
    // A match needs exactly one running turn and a frame with no task id, whose session is either
    // missing or that turn's own.
    const [task, ...others] = this.#deps.turns.all();
    const isForeign = taskId !== undefined || (sessionId !== undefined && sessionId !== task?.sessionId);
    return others.length > 0 || isForeign ? undefined : task;
  }

  /**
   * `skipsText` holds back text and reasoning only. Files and references still pass, as their
   * handlers drop those already seen.
   */
  #handlePart(task: CloudActiveTask, part: Fields, append: boolean, skipsText: boolean): void {
    if (part.kind === 'file') handleFilePart(this.#deps, task, fieldsOf(part.file));
    else if (part.kind === 'data') this.#handleDataPart(task, part.data);
    else if (skipsText) return;
    else if (part.kind === 'reasoningText') this.#handleReasoning(task, firstText(part.reasoningText) ?? '', append);
    else if (part.kind === 'text') this.#handleText(task, stripCloudStatusPrefix(firstText(part.text) ?? ''), append);
  }

  #handleReasoning(task: CloudActiveTask, text: string, append: boolean): void {
    const { conversationId, taskId: runId } = task;
    const { whole, delta, replace } = advance(task, 'thinking', task.reasoning, text, append);
    task.reasoning = whole;
    // Listeners get the full reasoning as `text` when it replaces the old, and only the added
    // piece as `delta` otherwise.
    const change = replace ? { text: delta } : { delta };
    if (delta) this.#deps.emit({ type: 'thinking', conversationId, runId, ...change, replace, coalesce: true });
    this.#deps.reportSink?.onThinking({ conversationId, runId, text: whole, replace: true });
  }

  #handleText(task: CloudActiveTask, text: string, append: boolean): void {
    const { conversationId, taskId: runId } = task;
    // An empty part that doesn't append would count as a restatement and erase the answer kept in
    // `task.text`.
    if (text) {
      const { whole, delta, replace } = advance(task, 'text', task.text, text, append);
      task.text = whole;
      if (delta) this.#deps.emit({ type: 'delta', conversationId, runId, text: delta, replace, coalesce: true });
    }
    this.#deps.reportSink?.onDelta({ conversationId, runId: task.taskId, text: task.text, replace: true });
  }

  #handleDataPart(task: CloudActiveTask, data: unknown): void {
    const { conversationId, seenReferences } = task;
    // `add` returns the set, which is truthy, so the filter records a URL as it lets it through.
    // Repeats within the same part are dropped too, and so are URLs that differ only in case.
    const items = extractReferenceItems(data).filter(
      ({ url }) => !seenReferences.has(url.toLowerCase()) && seenReferences.add(url.toLowerCase()),
    );
    if (items.length > 0) {
      task.references.push(...items);
      this.#deps.emit({ type: 'reference', conversationId, runId: task.taskId, items });
      this.#deps.reportSink?.onReference({ conversationId, runId: task.taskId, items });
    }
    for (const command of extractStepInfoCommands(data)) {
      if (!isTodoToolName(command.toolName)) this.#handleStepInfoCommand(task, command);
    }
  }

  #handleStepInfoCommand(task: CloudActiveTask, command: StepInfoCommand): void {
    const { toolName, displayName, arguments: input } = command;
    const event = { type: 'tool', conversationId: task.conversationId, runId: task.taskId, toolName } as const;
    // A function, so that a number is used up and a tool added only when no open call fits.
    const addTool = () => task.addTool({ id: `step-${++this.#stepInfoSeq}`, name: toolName, status: 'running' });
    const label = displayName ? { displayName } : {};
    if (command.eventType === 'tool_call') {
      const details = { ...(input !== undefined && { input }), ...label };
      const { id } = Object.assign(addTool(), details);
      return this.#deps.emit({ ...event, toolCallId: id, phase: 'start', ...details });
    }
    // A result carries no id, so it completes the newest open call of its tool.
    const tool = task.tools.findLast(({ name, status }) => name === toolName && status === 'running') ?? addTool();
    // With `step-3` and `step-4` open for one tool, the first result closes `step-4` and the next
    // `step-3`. A result without an open call adds its own tool and is emitted with no `start`
    // before it.
    const { output, isError } = stepInfoToolOutput(command);
    const outcome = output === undefined ? {} : { output };
    Object.assign(tool, { status: isError ? 'failed' : 'completed' }, outcome, label);
    this.#deps.emit({ ...event, toolCallId: tool.id, phase: 'result', ...outcome, ...(isError && { isError }) });
  }
}

/** Applies a part that either extends or restates the text so far to the timeline. */
function advance(task: CloudActiveTask, kind: TimelineSegment['kind'], soFar: string, text: string, append: boolean) {
  // With "Hel" so far, a restated "Hello" yields the delta "lo", while "Bye" replaces everything.
  // An identical text yields an empty delta, which leaves the timeline alone and makes the callers
  // emit no event.
  const replace = !append && !text.startsWith(soFar);
  const delta = append || replace ? text : text.slice(soFar.length);
  if (delta) task.pushTimelineSegment(kind, delta, replace);
  return { whole: append ? soFar + text : text, delta, replace };
}
