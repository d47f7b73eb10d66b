/*
 * Drives one user request against the model: rounds of a model call followed by the tools it asked
 * for, until a round asks for none. The session log is the shared state. Each round rebuilds the
 * model's messages from it, so text and tool results must be recorded before the next round
 * starts. The same output goes out as events on the current reply, which an answered question
 * swaps for a new one. A question suspends its tool call on a promise that an answer or an abort
 * settles. Work handed to a team member runs through the same loop, nested inside the assigning
 * tool call.
 */
import { randomUUID } from 'node:crypto';
import type { AskUserAnswer } from '#shared/chat/questions';
import { restoreVisibleUserText } from '#shared/chat/user-context';
import { ZarnError, errorMessage } from '#shared/lib/errors';
import { parseJson } from '#shared/lib/json';
import { CANCELLED_TOOL_RESULT, type AgentRecord, type AgentRecordType } from './agent-record.ts';
import { APPROVAL_OPTIONS, type Approvals } from './approvals.ts';
import { authorizeTool } from './behavior.ts';
import { log } from './log.ts';
import { modelMessages } from './model-messages.ts';
import { askModel, type ModelToolCall } from './model.ts';
import type { Reply } from './reply.ts';
import type { Session } from './sessions.ts';
import { readModelSettings, readPermissions } from './settings.ts';
import { SIMULATED_TOOLS } from './simulated-tools.ts';
import type { Team } from './team.ts';
import type { AskedQuestion, ToolContext, ToolResult } from './tool.ts';
import { TOOL_SCHEMAS, TOOLS } from './tools.ts';

/**
 * Counts per run of #work, so a member's assignment has its own 100 rounds and uses up only one
 * round of the turn around it.
 */
const MAX_ROUNDS = 100;

export interface TurnDeps {
  workspace: string;
  rules: string;
  proxyKey: string;
  approvals: Approvals;
  askGateway?: ToolContext['askGateway'];
}

export interface TurnOptions {
  modelName?: string;
  projectDir: string;
  trustedDirs: string[];
  /** System prompt text about the expert role, which a hand-over changes during the turn. */
  role(): string;
  /** System prompt text about the skills and user profile. */
  promptContext: string;
  team?: Team;
  experts: ToolContext['experts'];
  readSkill(name: string): string;
}

interface OpenQuestion {
  id: string;
  answer(answers: AskUserAnswer[]): void;
}

/**
 * As the abort signal's reason, this one error surfaces wherever a stopped turn is noticed, and it
 * is what the final frame reports.
 */
export function cancelled(): ZarnError {
  return new ZarnError('任务已取消', 'cancelled');
}

/**
 * A name found in both tables resolves to TOOLS. The own-property check keeps a name made up by
 * the model, such as "constructor", from matching something inherited.
 */
function findTool(name: string) {
  return [TOOLS, SIMULATED_TOOLS].find((tools) => Object.hasOwn(tools, name))?.[name];
}

/** Runs one user request to completion, including any pauses for questions. */
export class Turn {
  readonly id: string;
  /** IDs of the initial request and of the requests that delivered answers. */
  readonly requestIds = new Set<string>();
  refusesToStop = false;
  readonly #session: Session;
  readonly #deps: TurnDeps;
  readonly #options: TurnOptions;
  readonly #abort = new AbortController();
  /** The current stream. The answer to a question opens a new one. */
  #reply: Reply;
  /**
   * Set exactly while the turn waits for the user. An answer and an abort both clear it.
   */
  #question: OpenQuestion | undefined;
  /**
   * Text of the main agent only, without what members say. It becomes the final answer and tells
   * #work whether new text needs a paragraph break.
   */
  #answerText = '';
  /** The team member who is working right now. */
  #member: string | undefined;
  /**
   * Stays undefined without a team, or if the turn fails before the team has begun, hence the
   * optional calls.
   */
  #endTeamWork: ((isDone: boolean) => void) | undefined;

  constructor(session: Session, reply: Reply, deps: TurnDeps, options: TurnOptions) {
    this.id = reply.requestId;
    this.requestIds.add(reply.requestId);
    this.#session = session;
    this.#reply = reply;
    this.#deps = deps;
    this.#options = options;
  }

  get signal(): AbortSignal {
    return this.#abort.signal;
  }

  get isWaiting(): boolean {
    return this.#question !== undefined;
  }

  /**
   * Only raises the signal. A pending question rejects at once, and otherwise the turn stops at
   * the next point that looks at the signal. run then writes the final record and frame.
   */
  abort(): void {
    this.#abort.abort(cancelled());
  }

  /** Resumes the turn on a new stream. Returns false if the question is no longer pending. */
  resume(questionId: string, answers: AskUserAnswer[], reply: Reply): boolean {
    // A late or repeated answer is turned away here, before the new reply has touched the turn.
    if (this.#question?.id !== questionId) return false;
    const question = this.#question;
    // Clearing the question first makes a second answer with the same ID fail. The new reply must
    // be in place before the promise settles, so that whatever the waiting tool emits next goes to
    // the open stream.
    this.#question = undefined;
    reply.takeOver(this.#reply, questionId);
    this.#reply = reply;
    this.requestIds.add(reply.requestId);
    question.answer(answers);
    return true;
  }

  /** Never rejects: every turn ends with one final record and one final frame. */
  async run(query: string, before?: (turn: Turn) => Promise<void>): Promise<void> {
    try {
      this.#session.log.startTurn(this.id, query);
      this.#session.noteMessage(query, true);
      // Looks up the reply on each call, because an answered question may have replaced it since.
      const emit = (type: string, event: object) => this.#reply.event(type, event);
      this.#endTeamWork = this.#options.team?.begin(restoreVisibleUserText(query).trim(), emit);
      await before?.(this);
      // Members' records are filtered out, so the main agent knows their work only through the
      // result of its assigning call. The filter runs again each round to pick up new records.
      await this.#work(this.#options.role, () => this.#session.log.records.filter(({ member_name }) => !member_name));
      this.#endTeamWork?.(true);
      this.#record('chat.final', {});
      if (this.#answerText) this.#session.noteMessage(this.#answerText.trim(), false);
      this.#reply.finishTurn(this.id, this.#answerText);
    } catch (error) {
      // After an abort, the caught error may be just a side effect of the interruption. The
      // signal's reason replaces it, so that the turn ends as cancelled and not as failed.
      this.#fail(this.signal.aborted ? this.signal.reason : error);
    }
  }

  #fail(reason: unknown): void {
    try {
      this.#endTeamWork?.(false);
      this.#record(this.signal.aborted ? 'chat.aborted' : 'chat.error', { content: errorMessage(reason) });
    } catch (error) {
      // The desktop app must get the final frame even if recording fails, e.g. on a full disk.
      log(`turn ${this.id} could not be recorded: ${errorMessage(error)}`);
    }
    this.#reply.failTurn(reason);
  }

  say(text: string): void {
    this.#stream('chat.delta', text);
    if (!this.#member) this.#answerText += text;
  }

  /** Reports an error after which the turn goes on. */
  warn({ message, code }: ZarnError): void {
    this.#record('chat.error', { content: message });
    this.#reply.event('chat.error', { error: message, message, code });
  }

  /** Announces a context compaction. Call the returned function with its statistics, or without any if it failed. */
  startCompaction(): (statistics: object | undefined) => void {
    // Both events carry this ID, which ties the outcome to its start. Only a completed compaction
    // is also recorded; a failed one is merely announced.
    const id = randomUUID();
    this.#reply.event('chat.compaction', { id, status: 'compressing' });
    return (compact_metadata) => {
      if (compact_metadata) this.#record('chat.compaction', { compact_metadata });
      this.#reply.event('chat.compaction', {
        id,
        status: compact_metadata ? 'completed' : 'failed',
        compact_metadata,
      });
    };
  }

  /**
   * Runs a member's task to its end while the main agent's tool call waits, and returns the
   * member's last text as that call's result.
   */
  async #assign(memberId: string, task: string): Promise<string> {
    const { team } = this.#options;
    // A member cannot assign work itself: while one is active the lookup is skipped and the call
    // fails like one for an unknown member.
    const member = this.#member ? undefined : team?.member(memberId);
    if (!team || !member) throw new Error(`没有可以分派的成员 ${memberId}`);
    const end = team.assign(memberId, task, (type, event) => this.#reply.event(type, event));
    const { records } = this.#session.log;
    // Marks where the member's view begins. If the log holds 12 records, the last being the
    // assigning call, the member sees its task plus the records from index 12 on, and nothing of
    // the earlier conversation. This relies on the log appending to this same array.
    const start = records.length;
    // Exists only for the member's messages and is not logged, so its ID and timestamp stay blank.
    const question: AgentRecord = { id: '', role: 'user', timestamp: 0, event_type: 'chat.user', content: task };
    this.#member = memberId;
    try {
      await this.#work(
        () => `You work as ${member.name}. ${member.prompt}`,
        () => [question, ...records.slice(start)],
      );
      // Takes the last stretch of text, not all of it: what the member wrote between tool calls is
      // left out. A member that wrote nothing returns an empty string.
      const reply = records.slice(start).findLast(({ event_type }) => event_type === 'chat.delta')?.content ?? '';
      end(true, reply);
      return reply;
    } catch (error) {
      end(false);
      throw error;
    } finally {
      // Must happen on failure too, or the main agent's later records would carry the member's
      // name and vanish from its own view.
      this.#member = undefined;
    }
  }

  /**
   * Returns only when a round brings no tool calls. The role and the records are functions because
   * both can change between rounds.
   */
  async #work(role: () => string, records: () => AgentRecord[]): Promise<void> {
    const { workspace, rules, proxyKey } = this.#deps;
    // Read once per run, so changed settings apply from the next turn or assignment, not in the
    // middle of this one.
    const settings = readModelSettings(workspace);
    for (let round = 0; round < MAX_ROUNDS; round++) {
      // If round one streamed "Let me look" and then called a tool, round two's first chunk "Done"
      // goes out as "\n\nDone" and its later chunks unchanged. Members are exempt, as their text
      // is not part of the answer.
      let startsParagraph = this.#answerText !== '' && !this.#member;
      const calls = await askModel({
        settings: { ...settings, modelName: this.#options.modelName ?? settings.modelName },
        proxyKey,
        sessionId: this.#session.metadata.session_id,
        messages: modelMessages(
          [rules, role(), this.#options.promptContext].filter(Boolean).join('\n\n'),
          this.#options.projectDir,
          records(),
        ),
        tools: TOOL_SCHEMAS,
        signal: this.signal,
        onReasoning: (text) => this.#stream('chat.reasoning', text),
        onText: (text) => {
          // Text after a tool call starts a new paragraph.
          this.say(startsParagraph ? `\n\n${text}` : text);
          startsParagraph = false;
        },
      });
      if (!calls.length) return;
      // One after another, so that no two tools have a question open at once and results are
      // logged in the order of the calls.
      for (const [index, call] of calls.entries()) await this.#useTool(call, index);
    }
    throw new ZarnError('这一轮调用工具的次数过多，已停止', 'TOO_MANY_ROUNDS');
  }

  /**
   * A failing tool does not end the turn: its error becomes a result that the model reads in the
   * next round. An abort does end it.
   */
  async #useTool(call: ModelToolCall, index: number): Promise<void> {
    const name = call.function.name;
    const callId = this.#member ? randomUUID() : this.#reply.nameCall(index);
    // Invalid JSON is kept as text. The tool then reports the missing arguments.
    const args = parseJson(call.function.arguments || '{}') ?? call.function.arguments;
    const toolCall = { name, tool_call_id: callId, arguments: args, display_name: findTool(name)?.displayName };
    this.#record('chat.tool_call', { tool_call: toolCall });
    const skill = name === 'use_skill' && { resource_type: 'skill', resource_name: (args as { name?: string }).name };
    this.#emit('chat.tool_call', { tool_call: toolCall, ...(skill && { resource_calls: [skill] }) });

    let result: ToolResult;
    let isError = false;
    try {
      result = await this.#runTool(name, callId, args);
    } catch (error) {
      // A stopped call gets a fixed text in place of its error, so the log still holds a result
      // for it.
      result = { output: this.signal.aborted ? CANCELLED_TOOL_RESULT : errorMessage(error) };
      isError = true;
    }
    const failure = isError && { is_error: true };
    const outcome = {
      tool_name: name,
      tool_call_id: callId,
      result: result.output,
      raw_output: result.rawOutput,
      ...failure,
    };
    this.#record('chat.tool_result', outcome);
    // Comes after the record, so that an aborted turn leaves no call without a result in the log,
    // and before the event, which a stopped turn no longer sends.
    this.signal.throwIfAborted();
    this.#emit('chat.tool_result', outcome);
    if (result.file) {
      const delivery = { files: [result.file] };
      this.#record('chat.file', delivery);
      // Outside an assignment the file is credited to the team's worker, whereas other events then
      // carry no member name.
      this.#reply.event('chat.file', { ...delivery, member_name: this.#member ?? this.#options.team?.worker });
    }
  }

  /**
   * Passes three gates before the tool runs: authorization, the permission level and, where
   * needed, the user's approval. Each refusal is thrown, and #useTool turns it into a result for
   * the model.
   */
  async #runTool(name: string, callId: string, rawArgs: unknown): Promise<ToolResult> {
    const tool = findTool(name);
    if (!tool) throw new Error(`没有工具 ${name}`);
    const args = (typeof rawArgs === 'object' && rawArgs !== null ? rawArgs : {}) as Record<string, unknown>;
    await authorizeTool(this.#session.metadata.session_id, { id: callId, name, arguments: args }, this.signal);
    const { workspace, approvals } = this.#deps;
    const context: ToolContext = {
      workspace,
      projectDir: this.#options.projectDir,
      trustedDirs: this.#options.trustedDirs,
      signal: this.signal,
      askUser: (questions) => this.#ask('ask_user_interrupt', questions),
      // Here the tool chooses the ID, and the answer must come back under it. For askUser a random
      // one is made.
      confirm: (id, questions) => this.#ask('confirm_interrupt', questions, id),
      readSkill: this.#options.readSkill,
      askGateway: this.#deps.askGateway,
      experts: this.#options.experts,
      assign: (memberId, task) => this.#assign(memberId, task),
    };
    // A tool that defines no permission check is allowed.
    const level = tool.permission?.(args, context, readPermissions(workspace)) ?? 'allow';
    if (level === 'deny') throw new Error('当前的权限设置不允许此操作');
    const call = { sessionId: this.#session.metadata.session_id, tool: name, args };
    // An earlier approval spares the question only for "ask"; "always-ask" puts it every time.
    if (level === 'always-ask' || (level === 'ask' && !approvals.has(call))) {
      const [answer] = await this.#ask('permission_interrupt', [
        {
          header: '权限审批',
          question: `助手请求执行 ${name}`,
          options: APPROVAL_OPTIONS,
          tool_name: name,
          tool_call_id: callId,
          tool_args: args,
        },
      ]);
      const allowed = approvals.decide(call, answer?.selected_options?.[0]);
      if (!allowed) throw new Error('用户拒绝');
    }
    return tool.run(args, context);
  }

  /** Sends the question and pauses the stream. The answer arrives as a new request. */
  async #ask(source: string, questions: AskedQuestion[], id: string = randomUUID()): Promise<AskUserAnswer[]> {
    const { team } = this.#options;
    const emit = (type: string, event: object) => this.#reply.event(type, event);
    // With no member at work, the team's worker is shown as paused. If the wait is aborted, the
    // resume call is skipped and the team hears of the end through the failure path.
    const resumeMember = team?.pause(this.#member ?? team.worker, emit);
    const answers = await this.#waitForAnswer(source, questions, id);
    resumeMember?.();
    return answers;
  }

  #waitForAnswer(source: string, questions: AskedQuestion[], id: string): Promise<AskUserAnswer[]> {
    // A stop that came before the question is no event for the listener below.
    this.signal.throwIfAborted();
    return new Promise((resolve, reject) => {
      const abort = () => {
        this.#question = undefined;
        reject(this.signal.reason as Error);
      };
      this.signal.addEventListener('abort', abort, { once: true });
      this.#question = {
        id,
        answer: (answers) => {
          // Without this, each answered question would leave a listener on the signal for the rest
          // of the turn.
          this.signal.removeEventListener('abort', abort);
          resolve(answers);
        },
      };
      // Sent only after the question is registered, so that even an immediate answer finds it.
      this.#reply.event('chat.ask_user_question', { request_id: id, source, questions });
      this.#reply.pause();
    });
  }

  /**
   * Consecutive chunks of one kind grow a single record: "Hel" and "lo" make two events but one
   * record "Hello". Any other record in between starts a new one.
   */
  #stream(type: 'chat.delta' | 'chat.reasoning', text: string): void {
    const log = this.#session.log;
    if (log.records.at(-1)?.event_type === type) log.extend(text);
    else this.#record(type, { content: text });
    this.#emit(type, { text });
  }

  #emit(type: AgentRecordType, event: object): void {
    this.#reply.event(type, { ...event, member_name: this.#member });
  }

  /**
   * The member's name added here is what run filters on to keep members' work out of the main
   * agent's messages.
   */
  #record(type: AgentRecordType, fields: Partial<AgentRecord>): void {
    this.#session.log.appendToTurn(this.id, type, { ...fields, member_name: this.#member });
  }
}
