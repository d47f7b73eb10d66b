import type { FolderRules, WorkspaceService } from '#core/workspaces';
import type { RelayWorkspace } from './relay/queries.ts';

type Workspaces = Pick<WorkspaceService, 'list' | 'ensureCloudDefaultTaskDir'>;

/** The folders that the phone has been offered or given for its turns. */
export class TaskFolders {
  readonly #workspaces: Workspaces;
  readonly #rules: FolderRules;
  #listed: string[] = [];
  readonly #allotted = new Set<string>();

  constructor(workspaces: Workspaces, rules: FolderRules) {
    this.#workspaces = workspaces;
    this.#rules = rules;
  }

  async list(): Promise<RelayWorkspace[]> {
    const workspaces = await this.#workspaces.list();
    this.#listed = workspaces.map(({ hostPath }) => hostPath);
    return workspaces.map(({ name, hostPath, kind }) => ({ name, path: hostPath, kind }));
  }

  /** Returns the default folder of a conversation that names no workspace. */
  async allot(conversationKey: string): Promise<string> {
    const folder = await this.#workspaces.ensureCloudDefaultTaskDir(conversationKey);
    this.#allotted.add(folder);
    return folder;
  }

  isTaskFolder(path: string): boolean {
    return [...this.#listed, ...this.#allotted].some((folder) => this.#rules.same(folder, path));
  }

  async workspaceIdOf(path: string): Promise<string | undefined> {
    return (await this.#workspaces.list()).find(({ hostPath }) => this.#rules.same(hostPath, path))?.id;
  }
}
