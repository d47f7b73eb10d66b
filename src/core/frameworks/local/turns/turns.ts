import { randomUUID } from 'node:crypto';
import type { Log } from '#core/base';
import type { ChatMessage, ChatSendOptions } from '#shared/chat/chat';
import type { ChatSendControl, FrameworkEventSink } from '../../contract.ts';
import { mapTeamPayloadToEvent, RUNTIME_LEADER_MEMBER_IDS } from '../experts/team.ts';
import { extractHistoryFileBlocks } from '../history/history-blocks.ts';
import { unlessCancelled } from '../link/cancellation.ts';
import type { RezuveVovizClient } from '../link/client.ts';
import { requireSuccess, type E2aResponseFrame } from '../link/frames.ts';
import { PendingQuestions } from '../questions/pending-questions.ts';
import { describeQuestion, toolCallPurpose } from '../questions/question-data.ts';
import type { FileModerator } from './file-moderator.ts';
import { resolveModelParams, type AvailableModels } from './model-params.ts';
import type { AgentPermissions } from './permissions.ts';
import { failureEnd, reportedError, parseStreamOutcome, streamContent } from './stream-content.ts';
import type { Turn, TurnContent, TurnEnd } from './turn.ts';

/** The agent responds only after the turn has stopped, and a tool may be slow to exit. */
const INTERRUPT_TIMEOUT_MS = 15_000;
/** Interrupt timeout on quit or sign-out. Anything still running ends with the agent's process. */
const SHUTDOWN_TIMEOUT_MS = 1_000;
const TEAM_MODE = 'team';

export interface ChatTurnsDeps {
  client: RezuveVovizClient;
  sink: FrameworkEventSink;
  log: Log;
  permissions: AgentPermissions;
  files: Pick<FileModerator, 'moderate'>;
  /** Whether the conversation uses an expert team. */
  hasTeam(conversationId: string): Promise<boolean>;
  /** Resolves once the agent is running or has failed to start. */
  awaitAgent(): Promise<void>;
  getModelCatalog(): AvailableModels;
}

/** Tracks active turns. Every turn that the agent accepts ends with exactly one terminal event. */
export class ChatTurns {
  readonly #deps: ChatTurnsDeps;
  readonly #turns = new Set<Turn>();
  readonly questions = new PendingQuestions({
    emit: (turn, content, seq) => this.#emit(turn, content, seq),
    resume: (turn, answer) => this.#resume(turn, answer),
  });

  constructor(deps: ChatTurnsDeps) {
    this.#deps = deps;
  }

  hasActiveRun(): boolean {
    return this.#turns.size > 0;
  }

  async send(
    conversationId: string,
    text: string,
    options: ChatSendOptions,
    control: ChatSendControl,
  ): Promise<ChatMessage> {
    const { client, permissions } = this.#deps;
    const turn = this.#prepare(conversationId, options, control.requestId);
    const signal = AbortSignal.any([control.signal, turn.cancellation.signal]);
    try {
      await unlessCancelled(this.#deps.awaitAgent(), signal);
      await unlessCancelled(permissions.begin(turn.runId, options.permissionProfile), signal);
      if (await this.#deps.hasTeam(conversationId)) turn.params.mode = TEAM_MODE;
      await client.requestAcceptedStream(
        'chat.send',
        { ...turn.params, query: text, content: text },
        {
          requestId: turn.runId,
          metadata: turn.metadata,
          signal,
          onSubmitted: () => turn.openStreams.add(turn.runId),
          onFrame: (frame) => this.#handleStreamEvent(turn, frame),
        },
      );
    } catch (error) {
      // The agent may have started anyway, and would then change the user's files unnoticed.
      void this.#tryInterrupt(turn, [...turn.openStreams]);
      this.#end(turn, { type: 'aborted' });
      throw error;
    }
    return { id: turn.runId, conversationId, role: 'assistant', blocks: [], createdAt: Date.now() };
  }

  /** Rejects if the agent refuses to stop, in which case the turn continues. */
  async abort(conversationId: string): Promise<void> {
    const turns = this.#of(conversationId);
    const running = turns.find((turn) => turn.state === 'running');
    // The agent may be working in this conversation even if no turn is tracked here.
    const requestIds = turns.length > 0 ? turns.flatMap(requestsToStop) : [undefined];
    for (const turn of turns) {
      if (turn === running) continue;
      turn.openStreams.clear();
      turn.cancellation.abort();
    }
    try {
      for (const requestId of requestIds) await this.#interrupt(conversationId, requestId, INTERRUPT_TIMEOUT_MS);
    } catch (error) {
      if (running?.state !== 'ended') throw error;
    }
    if (running) this.#end(running, { type: 'aborted' });
    else this.#deps.sink.onEvent({ type: 'aborted', conversationId, runId: turns[0]?.runId });
  }

  /** Ends the turns of one conversation, or all turns. Resolves when the agent confirms or the interrupts time out. */
  async endAll(conversationId?: string): Promise<void> {
    const turns = conversationId === undefined ? [...this.#turns] : this.#of(conversationId);
    const timeoutMs = conversationId === undefined ? SHUTDOWN_TIMEOUT_MS : INTERRUPT_TIMEOUT_MS;
    const interrupts = turns.map((turn) => this.#tryInterrupt(turn, requestsToStop(turn), timeoutMs));
    for (const turn of turns) {
      turn.openStreams.clear();
      turn.cancellation.abort();
      this.#end(turn, { type: 'aborted' });
    }
    await Promise.all(interrupts);
  }

  /** Fails the running turns after the agent disconnects. */
  handleDisconnect(): void {
    for (const turn of this.#turns) {
      turn.openStreams.clear();
      if (turn.state === 'running') this.#end(turn, { type: 'error', error: '连接断开' });
    }
  }

  #of(conversationId: string): Turn[] {
    return [...this.#turns].filter((turn) => turn.conversationId === conversationId);
  }

  #prepare(conversationId: string, options: ChatSendOptions, runId: string): Turn {
    const { model, projectDir, interactionId } = options;
    const turn: Turn = {
      conversationId,
      runId,
      params: {
        session_id: conversationId,
        mode: 'agent',
        ...resolveModelParams(model, this.#deps.getModelCatalog()),
        ...(projectDir && { project_dir: projectDir, cwd: projectDir }),
      },
      metadata: interactionId ? { interaction_id: interactionId } : {},
      cancellation: new AbortController(),
      state: 'sending',
      openStreams: new Set(),
    };
    this.#turns.add(turn);
    return turn;
  }

  async #resume(turn: Turn, answer: object): Promise<void> {
    const requestId = randomUUID();
    // Register the stream first, because the one that asked the question may end before the answer is sent.
    turn.openStreams.add(requestId);
    const params = { ...turn.params, ...answer, query: '', content: '', supports_user_interaction: true };
    const onFrame = (frame: E2aResponseFrame) => this.#handleStreamEvent(turn, frame);
    try {
      await this.#deps.client.requestStream('chat.send', params, { requestId, metadata: turn.metadata, onFrame });
    } catch (error) {
      turn.openStreams.delete(requestId);
      throw error;
    }
  }

  #handleStreamEvent(turn: Turn, frame: E2aResponseFrame): void {
    const { requestId, failure, isFinal } = frame;
    if (failure || isFinal) turn.openStreams.delete(requestId);
    else if (frame.eventType === 'chat.accepted') return this.#admit(turn);
    if (turn.state !== 'running') return;
    if (failure) this.#fail(turn, failureEnd(failure));
    else if (isFinal) this.#finishStream(turn, frame);
    else this.#handleEvent(turn, frame);
  }

  #admit(turn: Turn): void {
    if (turn.state === 'running') return;
    // Accepted after the turn had already ended, so stop it.
    if (turn.state === 'ended') return void this.#tryInterrupt(turn, [turn.runId]);
    // The agent drops an open question when the user sends another message.
    for (const earlier of this.#of(turn.conversationId)) {
      if (earlier.state === 'running') this.#end(earlier, { type: 'aborted' });
    }
    turn.state = 'running';
  }

  #handleEvent(turn: Turn, frame: E2aResponseFrame): void {
    if (frame.eventType === 'chat.ask_user_question') {
      const { conversationId, runId: requestId } = turn;
      this.#deps.log.info(describeQuestion(frame), { conversationId, requestId });
      return this.questions.ingestAskUserQuestion(turn, frame);
    }
    if (frame.eventType === 'chat.file') return void this.#deliverFiles(turn, frame);
    if (frame.eventType?.startsWith('team.')) {
      const event = mapTeamPayloadToEvent(frame.eventType, frame.data, turn.conversationId);
      if (event) this.#deps.sink.onEvent({ type: 'team', event });
      return;
    }
    if (frame.eventType === 'chat.error') {
      // In a team, another member may recover from the error.
      if (!isTeamTurn(turn)) turn.reportedError = reportedError(frame.data);
      return;
    }
    for (const content of streamContent(frame)) {
      if (content.type === 'delta') turn.lastTextStream = frame.requestId;
      if (content.type === 'tool' && content.phase === 'start') {
        this.questions.noteToolCall(turn, content.toolCallId, toolCallPurpose(content.input));
      }
      this.#emit(turn, content, frame.sequence);
    }
  }

  /** Emits the files after moderation, which may finish after the turn has ended. */
  async #deliverFiles(turn: Turn, { eventType, data, sequence, member }: E2aResponseFrame): Promise<void> {
    const blocks = await this.#deps.files.moderate(extractHistoryFileBlocks({ ...data, event_type: eventType }), turn);
    for (const block of blocks) this.#report(turn, { type: 'file', block }, sequence);
    if (blocks.length === 0 || !member || !isTeamTurn(turn) || RUNTIME_LEADER_MEMBER_IDS.has(member)) return;
    const { conversationId } = turn;
    const from = { memberId: member, memberName: member };
    const event = { kind: 'member-file' as const, conversationId, ...from, blocks, timestamp: Date.now() };
    this.#deps.sink.onEvent({ type: 'team', event });
  }

  #finishStream(turn: Turn, { requestId, result }: E2aResponseFrame): void {
    const outcome = parseStreamOutcome(result);
    if (outcome?.type === 'error') return this.#fail(turn, outcome);
    const continues =
      turn.openStreams.size > 0 || this.questions.shouldHoldTurnForHitl(turn, requestId, outcome !== undefined);
    if (continues) {
      if (outcome?.text && turn.lastTextStream !== requestId) this.#emit(turn, { type: 'delta', text: outcome.text });
      return;
    }
    if (!outcome) return this.#end(turn, turn.reportedError ?? { type: 'done' });
    const { conversationId, runId } = turn;
    const message: ChatMessage = {
      id: `${runId}:assistant`,
      conversationId,
      role: 'assistant',
      blocks: outcome.blocks,
      createdAt: Date.now(),
    };
    this.#end(turn, { type: 'done', message });
  }

  #fail(turn: Turn, end: TurnEnd): void {
    void this.#tryInterrupt(turn, [...turn.openStreams]);
    this.#end(turn, end);
  }

  #end(turn: Turn, end: TurnEnd): void {
    const wasRunning = turn.state === 'running';
    turn.state = 'ended';
    if (!this.#turns.delete(turn)) return;
    this.questions.clear(turn);
    void this.#deps.permissions.end(turn.runId);
    if (wasRunning) this.#report(turn, end);
  }

  #emit(turn: Turn, content: TurnContent, seq?: number): void {
    if (turn.state === 'running') this.#report(turn, content, seq);
  }

  #report({ conversationId, runId }: Turn, content: TurnContent, seq?: number): void {
    this.#deps.sink.onEvent({ ...content, conversationId, runId, ...(seq !== undefined && { seq }) });
  }

  async #interrupt(conversationId: string, requestId: string | undefined, timeoutMs: number): Promise<void> {
    const { client } = this.#deps;
    if (!client.isConnected()) return;
    const params = {
      session_id: conversationId,
      ...(requestId && { request_id: requestId }),
      ...(this.#of(conversationId).some(isTeamTurn) && { intent: 'pause', mode: TEAM_MODE }),
    };
    requireSuccess(await client.request('chat.interrupt', params, timeoutMs));
  }

  /** Best effort: never rejects. */
  async #tryInterrupt(
    { conversationId }: Turn,
    requestIds: (string | undefined)[],
    timeoutMs = INTERRUPT_TIMEOUT_MS,
  ): Promise<void> {
    const interrupts = requestIds.map((requestId) => this.#interrupt(conversationId, requestId, timeoutMs));
    await Promise.allSettled(interrupts);
  }
}

function isTeamTurn({ params }: Turn): boolean {
  return params.mode === TEAM_MODE;
}

/** A turn that is waiting for the user has no open stream, so the whole conversation is interrupted. */
function requestsToStop(turn: Turn): (string | undefined)[] {
  if (turn.openStreams.size > 0) return [...turn.openStreams];
  return turn.state === 'running' ? [undefined] : [];
}
