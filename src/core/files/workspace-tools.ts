import type { Log, UserArea } from '#core/base';
import type { TurnRegister } from '#core/turns';
import { type ProvidedTools, ReviewGitService, WorkspaceTerminal } from '#core/workspaces';
import { type AreaHandlers, type Broadcast, IPC } from '#shared/bridge/contract';
import type { FolderOwner } from '#shared/bridge/files';
import type { Platform } from '#shell';
import { type WorkspaceRootDeps, requireWorkspaceRoot } from './workspace-root.ts';

export interface WorkspaceToolsDeps extends WorkspaceRootDeps {
  platform: Platform;
  tools: ProvidedTools;
  turns: Pick<TurnRegister, 'all'>;
  log: Log;
  broadcast: Broadcast;
}

/** Terminals and git reviews. They are closed when the page unloads, because the next page doesn't know their ids. */
export class WorkspaceTools implements UserArea {
  readonly handlers: { terminal: AreaHandlers<'terminal'>; review: AreaHandlers<'review'> };
  readonly #terminals: WorkspaceTerminal;
  readonly #review: ReviewGitService;

  constructor(deps: WorkspaceToolsDeps) {
    const { platform, tools, log, broadcast } = deps;
    const terminals = new WorkspaceTerminal({ platform, ...tools });
    const review = new ReviewGitService({ ...tools, log: (line) => log.info(`[review-git] ${line}`) });
    this.#terminals = terminals;
    this.#review = review;

    const rootOf = (owner: FolderOwner) => requireWorkspaceRoot(deps, owner);
    const hooks = {
      onData: (id: string, text: string) => broadcast(IPC.terminal.data, { id, text }),
      onExit: (id: string, exitCode: number) => broadcast(IPC.terminal.exit, { id, exitCode }),
    };
    this.handlers = {
      terminal: {
        open: async (owner) => terminals.open(await rootOf(owner), hooks),
        write: (id, text) => terminals.write(id, text),
        resize: (id, columns, rows) => terminals.resize(id, columns, rows),
        isBusy: (id) => terminals.isBusy(id),
        close: (id) => terminals.close(id),
      },
      review: {
        getDiff: async (owner) => review.getDiff(await rootOf(owner)),
        listBranches: async (owner) => review.listBranches(await rootOf(owner)),
        switchBranch: async (owner, checkoutRef) => {
          const folders = deps.turns.all().map(async ({ conversationId }) => {
            return (conversationId && (await deps.resolveConversationProjectDir(conversationId))) || [];
          });
          const taskFolders = (await Promise.all(folders)).flat();
          await review.switchBranch(await rootOf(owner), checkoutRef, taskFolders);
        },
        watch: async (owner) =>
          review.watch(await rootOf(owner), (watchId) => broadcast(IPC.review.changed, { watchId })),
        unwatch: (watchId) => review.unwatch(watchId),
      },
    };
  }

  async leave(): Promise<void> {
    this.#review.dispose();
    await this.#terminals.closeAll();
  }
}
