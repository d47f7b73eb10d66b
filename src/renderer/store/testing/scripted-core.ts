import type { RoundCostPush } from '#shared/account/billing';
import type { FrameworkId, ModelOption } from '#shared/agent/runtime';
import { IPC } from '#shared/bridge/contract';
import type {
  ChatMessage,
  ChatSendOptions,
  Conversation,
  Environment,
  MissedMark,
  MissedTurn,
  OpenTurnState,
} from '#shared/chat/chat';
import { type ChatStreamEvent, isTerminalEvent } from '#shared/chat/events';
import type { PermissionProfile } from '#shared/chat/permission';
import type { ApprovalRequest, AskUserAnswer, AskUserPrompt } from '#shared/chat/questions';
import { restoreVisibleUserBlocks } from '#shared/chat/user-context';
import { CONNECTOR_CATALOG } from '#shared/connectors/catalog';
import type { CronTask, TaskNotice } from '#shared/cron/cron';
import type { DriveRenewal } from '#shared/drive/files';
import { sendingEntryName } from '#shared/files/unsent-texts';
import type { Workspace } from '#shared/files/workspace';
import { errorCode, errorMessage, ZarnError } from '#shared/lib/errors';
import type { ExpertRecord, TeamSnapshot } from '#shared/skills/experts';
import { createScriptedPage } from './scripted-page.ts';

type Unmarked<E> = E extends unknown ? Omit<E, 'conversationId' | 'runId'> : never;

/** A scripted agent turn. Emitted events are both streamed and written to history. */
export class ScriptedTurn {
  readonly #core: ScriptedCore;
  readonly conversationId: string;
  readonly runId: string;
  readonly text: string;
  readonly options: ChatSendOptions;
  readonly answer: ChatMessage;
  readonly startedAt = Date.now();
  state: OpenTurnState = 'sending';
  hasEnded = false;

  constructor(core: ScriptedCore, runId: string, conversationId: string, text: string, options: ChatSendOptions) {
    const message = { conversationId, createdAt: this.startedAt };
    this.#core = core;
    this.conversationId = conversationId;
    this.runId = runId;
    this.text = text;
    this.options = options;
    this.answer = { ...message, id: `${runId}:assistant`, role: 'assistant', blocks: [], outcome: 'open' };
    const blocks = restoreVisibleUserBlocks([{ type: 'text', text }]);
    core.historyOf(conversationId).push({ ...message, id: `${runId}:user`, role: 'user', blocks }, this.answer);
  }

  emit(event: Unmarked<ChatStreamEvent>): this {
    this.store(event);
    const { conversationId, runId } = this;
    this.#core.push(IPC.chat.stream, { ...event, conversationId, runId } as ChatStreamEvent);
    return this;
  }

  /** Writes the event to history only, as if the window had missed it. */
  store(event: Unmarked<ChatStreamEvent>): this {
    const { blocks } = this.answer;
    this.answer.createdAt = Date.now();
    this.hasEnded ||= isTerminalEvent(event);
    switch (event.type) {
      case 'delta':
        blocks.push({ type: 'text', text: event.text });
        break;
      case 'tool': {
        const { toolName, toolCallId, input, output = '' } = event;
        if (event.phase === 'start') blocks.push({ type: 'tool_use', toolName, toolCallId, toolInput: input });
        else blocks.push({ type: 'tool_result', toolName, toolCallId, toolOutput: output });
        break;
      }
      case 'aborted':
        this.answer.outcome = 'aborted';
        break;
      case 'done':
        delete this.answer.outcome;
    }
    return this;
  }
}

/** An in-memory core that tests control. */
export class ScriptedCore {
  readonly turns: ScriptedTurn[] = [];
  readonly conversations: Conversation[] = [];
  readonly workspaces: Workspace[] = [];
  readonly approvals: ApprovalRequest[] = [];
  readonly prompts: AskUserPrompt[] = [];
  readonly missingFolders = new Set<string>();
  /** Folders of conversations whose workspace is not listed. */
  readonly conversationFolders: Record<string, string> = {};
  readonly openedPaths: string[] = [];
  readonly modificationTimes: Record<string, number> = {};
  experts: ExpertRecord[] = [];
  team: TeamSnapshot = { teamId: null, members: [], tasks: [] };
  onLoadExpert: (expertId: string) => unknown = () => {};
  models: ModelOption[] = [{ id: 'Auto-Model', label: 'Auto' }];
  defaultModel = 'Auto-Model';
  pageLength = 100;
  readEnvironments: Environment[] = ['本地'];
  missedMarks: MissedMark[] = [];
  missedCosts: RoundCostPush[] = [];
  missedTurns: MissedTurn[] = [];
  activeFramework: FrameworkId = 'rezuvevoviz';
  readonly topicProfiles: string[] = [];
  readonly notedFiles: [path: string, modifiedAt?: number][] = [];
  readonly permissionLimits: Record<string, PermissionProfile> = {};
  readonly cronTasks: CronTask[] = [];
  readonly taskNotices: TaskNotice[] = [];
  readonly unsentTexts: Record<string, unknown> = {};

  /** Hooks that let a test delay a call, fail it, or emit events before it resolves. */
  onSend = (_turn: ScriptedTurn): void | Promise<void> => {};
  onSetLimit = (): void | Promise<void> => {};
  onAbort = (conversationId: string): void | Promise<void> => {
    this.lastTurn(conversationId).emit({ type: 'aborted' });
  };
  /** Makes the next question wait in the core until it is stopped, and confirms the stop first, as the core does. */
  holdNextSend(): void {
    const { onSend, onAbort } = this;
    this.onSend = () =>
      new Promise((_resolve, reject) => {
        this.onSend = onSend;
        this.onAbort = () => {
          this.onAbort = onAbort;
          setTimeout(() => reject(new ZarnError('任务已取消', 'FRAMEWORK_CANCELLED')), 1000);
        };
      });
  }
  onSwitch = (): void | Promise<void> => {};
  onCreate = (): void | Promise<void> => {};
  onUpload: () => void | Promise<void> = () => {};
  onRenewFiles = async (): Promise<DriveRenewal> => ({ isRenewed: false, mayBeOld: false });
  onList = (): void | Promise<void> => {};
  onReadUnsentTexts = (): void | Promise<void> => {};
  onKeepUnsentTexts = (): void | Promise<void> => {};
  onListWorkspaces = (): void | Promise<void> => {};
  onReadHistory = (_conversationId: string): void | Promise<void> => {};
  onFolderCheck = (_workspaceId: string): void | Promise<void> => {};
  onRemoveWorkspace = (_workspaceId: string): void | Promise<void> => {};
  onAnswer = (_questionId: string, _answer: string | AskUserAnswer[]): void | Promise<void> => {};

  #lastId = 0;
  readonly #histories = new Map<string, ChatMessage[]>();
  readonly #page = createScriptedPage({
    approvals: { list: () => this.approvals, resolve: (id, label) => this.#answer(this.approvals, id, label) },
    askUser: { list: () => this.prompts, resolve: (id, answers) => this.#answer(this.prompts, id, answers) },
    chat: {
      send: async (conversationId, text, options) => {
        const turn = new ScriptedTurn(this, `run-${this.turns.length + 1}`, conversationId, text, options);
        this.turns.push(turn);
        try {
          await this.onSend(turn);
        } catch (error) {
          if (errorCode(error) === 'BRIDGE_DISCONNECTED') throw error;
          this.historyOf(conversationId).splice(-2);
          const isStopped = errorCode(error) === 'FRAMEWORK_CANCELLED';
          turn.emit(
            isStopped
              ? { type: 'aborted', isUnsent: true }
              : { type: 'error', error: errorMessage(error), isUnsent: true },
          );
          throw error;
        }
        turn.state = 'working';
        delete this.unsentTexts[sendingEntryName(conversationId)];
        return { id: turn.runId, conversationId, role: 'assistant', blocks: [], createdAt: Date.now() };
      },
      listOpenTurns: () =>
        this.turns
          .filter((turn) => !turn.hasEnded)
          .map(({ conversationId, runId, state, startedAt, text }) => {
            return { conversationId, runId, state, startedAt, text, isAskedHere: true };
          }),
      abort: (conversationId) => this.onAbort(conversationId),
      listConversations: async (localIds) => {
        if (localIds) {
          return { conversations: this.conversations.filter(({ id }) => localIds.includes(id)), readEnvironments: [] };
        }
        const rows = structuredClone(this.conversations);
        await this.onList();
        const missedMarks = this.missedMarks.splice(0);
        const missed = { missedCosts: this.missedCosts.splice(0), missedTurns: this.missedTurns.splice(0) };
        return { conversations: rows, readEnvironments: this.readEnvironments, missedMarks, ...missed };
      },
      getMessages: (conversationId) => this.historyOf(conversationId),
      getHistoryPage: async (conversationId, { cursor }) => {
        const history = structuredClone(this.historyOf(conversationId));
        await this.onReadHistory(conversationId);
        const end = cursor === null ? history.length : Number(cursor);
        const start = Math.max(0, end - this.pageLength);
        const nextCursor = start > 0 ? String(start) : null;
        return { messages: history.slice(start, end), nextCursor, hasMore: start > 0 };
      },
      createConversation: async (title = '') => {
        const row = this.addConversation(title);
        await this.onCreate();
        return row;
      },
      renameConversation: (id, title) => void Object.assign(this.#row(id) ?? {}, { title }),
      updateTopicProperty: (_id, profile) => void this.topicProfiles.push(profile),
      deleteConversation: (id) => this.#take(this.conversations, id),
      deleteConversations: (items) => {
        for (const { id } of items) this.#take(this.conversations, id);
        return { deletedIds: items.map(({ id }) => id), failed: [] };
      },
    },
    cloudFiles: { renewAttached: () => this.onRenewFiles() },
    connectors: {
      definitions: () => [...CONNECTOR_CATALOG],
      loadDirectory: () => {
        throw new Error('目录不可用');
      },
      list: () => CONNECTOR_CATALOG.map(({ id }) => ({ id, installed: true, bound: true })),
    },
    cron: {
      list: () => this.cronTasks,
      takeNotices: () => this.taskNotices.splice(0),
      annotate: (id, meta) =>
        Object.assign(
          this.cronTasks.find((task) => task.id === id)!,
          meta,
        ),
    },
    framework: {
      list: () => [{ id: this.activeFramework, label: '', active: true }],
      getCloudState: () => ({ ready: true }),
      switch: async (id) => {
        await this.onSwitch();
        this.activeFramework = id;
      },
    },
    files: {
      readUnsentTexts: async () => {
        await this.onReadUnsentTexts();
        return { ...this.unsentTexts };
      },
      keepUnsentTexts: (changes) => {
        for (const [name, value] of Object.entries(changes)) {
          if (value === null) delete this.unsentTexts[name];
          else this.unsentTexts[name] = value;
        }
        return this.onKeepUnsentTexts();
      },
      admitPaths: () => {},
      noteCloudTaskFile: (_conversationId, path, modifiedAt) => void this.notedFiles.push([path, modifiedAt]),
      stat: (path) => ({ ok: true, modifiedAt: this.modificationTimes[path] }),
      uploadCloud: async (path) => {
        await this.onUpload();
        return { ok: true, name: path, fileId: path, fileUrl: `https://files.test${path}` };
      },
      openPath: (path) => {
        if (this.missingFolders.has(path)) throw new Error('xdg-open ended with code 2');
        this.openedPaths.push(path);
      },
    },
    log: { write: () => {} },
    permissions: { listLimits: () => this.permissionLimits, setLimit: () => this.onSetLimit() },
    experts: {
      list: () => this.experts,
      load: async (_id, expertId) => {
        await this.onLoadExpert(expertId);
        return { applied: true, pending: false, previousExpertId: '', warnings: [] };
      },
      getTeamSnapshot: () => this.team,
    },
    models: { list: () => this.models, getDefault: () => this.defaultModel },
    rezuvevoviz: {
      health: () => ({ phase: 'running', checkedAt: Date.now() }),
      getModelConfig: () => ({
        apiBase: '',
        accountApiBase: '',
        modelName: '',
        provider: '',
        customHeaders: '',
        hasApiKey: false,
        configured: true,
      }),
    },
    workspaces: {
      list: async () => {
        const workspaces = structuredClone(this.workspaces);
        await this.onListWorkspaces();
        return workspaces;
      },
      create: (name) => this.addWorkspace(name),
      createDefault: () => this.addWorkspace('不选择工作空间', 'default'),
      remove: async (id) => {
        await this.onRemoveWorkspace(id);
        this.#take(this.workspaces, id);
      },
      pathExists: async (id) => {
        await this.onFolderCheck(id);
        return !this.missingFolders.has(id);
      },
      findMissing: async (ids) => {
        await Promise.all(ids.map((id) => this.onFolderCheck(id)));
        return ids.filter((id) => this.missingFolders.has(id));
      },
      ensureHostDir: (id) => this.missingFolders.delete(id),
      getDefaultRoot: () => '/work',
      resolveConversationDirectory: (id) => ({ ok: true, hostPath: this.conversationFolders[id] }),
    },
  });

  readonly zarn = this.#page.zarn;
  readonly push = this.#page.push;

  historyOf(conversationId: string): ChatMessage[] {
    const history = this.#histories.get(conversationId) ?? [];
    this.#histories.set(conversationId, history);
    return history;
  }

  lastTurn(conversationId: string): ScriptedTurn {
    return this.turns.findLast((turn) => turn.conversationId === conversationId)!;
  }

  addConversation(title: string): Conversation {
    const now = Date.now();
    const row = { id: `task-${++this.#lastId}`, title, createdAt: now, updatedAt: now };
    this.conversations.unshift(row);
    return row;
  }

  addWorkspace(name: string, kind: Workspace['kind'] = 'user'): Workspace {
    const path = `/work/${++this.#lastId}`;
    const workspace = { id: `ws-${path}`, name, hostPath: path, runtimePath: path, kind };
    this.workspaces.push(workspace);
    return workspace;
  }

  #row(id: string): Conversation | undefined {
    return this.conversations.find((row) => row.id === id);
  }

  #take(list: { id: string }[], id: string): void {
    const index = list.findIndex((item) => item.id === id);
    if (index >= 0) list.splice(index, 1);
  }

  async #answer(questions: { id: string }[], id: string, answer: string | AskUserAnswer[]): Promise<void> {
    await this.onAnswer(id, answer);
    this.#take(questions, id);
  }
}
