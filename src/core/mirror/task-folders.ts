/*
 * Keeps track of the folders that a phone's turns may use, and picks one for a prompt that names
 * none. `list` replaces the remembered workspace paths, while `allot` adds to a set that is never
 * emptied. `isTaskFolder` matches against both, so a path is known only after one of those calls
 * has brought it in.
 */
import type { FolderRules, WorkspaceService } from '#core/workspaces';
import type { RelayWorkspace } from './relay/queries.ts';

type Workspaces = Pick<WorkspaceService, 'list' | 'ensureCloudDefaultTaskDir' | 'followFolder' | 'requireFolder'>;

/** The folders that the phone has been offered or given for its turns. */
export class TaskFolders {
  readonly #workspaces: Workspaces;
  readonly #rules: FolderRules;
  /** Returns the folder of a task that was begun on this computer. */
  readonly #folderOf: (conversationKey: string) => Promise<string | undefined>;
  #listed: string[] = [];
  readonly #allotted = new Set<string>();

  constructor(workspaces: Workspaces, rules: FolderRules, folderOf: (key: string) => Promise<string | undefined>) {
    this.#workspaces = workspaces;
    this.#rules = rules;
    this.#folderOf = folderOf;
  }

  async list(): Promise<RelayWorkspace[]> {
    const workspaces = await this.#workspaces.list();
    this.#listed = workspaces.map(({ hostPath }) => hostPath);
    return workspaces.map(({ name, hostPath, kind }) => ({ name, path: hostPath, kind }));
  }

  /** Returns the folder for a prompt that names no workspace. */
  async allot(conversationKey: string): Promise<string> {
    // A failed lookup counts as no folder, so the task gets its default directory instead of an
    // error.
    const own = await this.#folderOf(conversationKey).catch(() => undefined);
    const folder = await (own
      ? this.#workspaces.followFolder(own)
      : this.#workspaces.ensureCloudDefaultTaskDir(conversationKey));
    this.#allotted.add(folder);
    return folder;
  }

  isTaskFolder(path: string): boolean {
    return [...this.#listed, ...this.#allotted].some((folder) => this.#rules.same(folder, path));
  }

  /**
   * Resolves without a check for a path that isn't a known task folder, so success doesn't prove
   * membership.
   */
  async require(path: string): Promise<void> {
    if (this.isTaskFolder(path)) await this.#workspaces.requireFolder(path);
  }

  async workspaceIdOf(path: string): Promise<string | undefined> {
    return (await this.#workspaces.list()).find(({ hostPath }) => this.#rules.same(hostPath, path))?.id;
  }
}
