import { stat } from 'node:fs/promises';
import { type Log, auditOperation, checkOnDrive } from '#core/base';
import type { FrameworkService } from '#core/frameworks';
import {
  FolderRules,
  type WorkspaceService,
  findNewFiles,
  listWorkspaceDirectory,
  locateNamedFile,
  searchWorkspaceFiles,
} from '#core/workspaces';
import type { AreaHandlers } from '#shared/bridge/contract';
import type { FolderOwner } from '#shared/bridge/files';
import { errorCode, errorMessage } from '#shared/lib/errors';
import type { Platform } from '#shell';
import { UNBOUND_MESSAGE, type WorkspaceRootDeps, resolveWorkspaceToolsRoot } from '../workspace-root.ts';

export interface WorkspaceHandlersDeps extends WorkspaceRootDeps {
  platform: Pick<Platform, 'path'>;
  workspaces: WorkspaceService;
  frameworks: Pick<FrameworkService, 'forgetWorkspace'>;
  log: Log;
  /** A workspace was created or removed. */
  onWorkspacesChanged(): void;
}

const UNBOUND = { ok: false, error: UNBOUND_MESSAGE } as const;
const INVALID = { ok: false, error: '参数无效' } as const;
const READ_FAILED = { ok: false, error: '读取目录失败' } as const;
const isText = (value: unknown): value is string => typeof value === 'string';

export function createWorkspaceHandlers(deps: WorkspaceHandlersDeps): AreaHandlers<'workspaces'> {
  const { workspaces, resolveConversationProjectDir, log } = deps;
  const folders = new FolderRules(deps.platform.path);

  /** Validates the request and calls `run` with its root folder. */
  const inFolder = async <R>(request: FolderOwner, isValid: boolean, run: (root: string) => Promise<R>) => {
    const { workspaceId, conversationId } = Object(request) as FolderOwner;
    if (!isValid || !(isText(workspaceId) || isText(conversationId))) return INVALID;
    try {
      const root = await resolveWorkspaceToolsRoot(deps, { workspaceId, conversationId });
      return root ? await run(root) : UNBOUND;
    } catch (error) {
      log.warn(`[workspace] 读取目录失败: ${errorMessage(error)}`);
      return errorCode(error) === 'TIMEOUT' ? { ok: false as const, error: errorMessage(error) } : READ_FAILED;
    }
  };

  return {
    list: () => workspaces.listForUser(),
    create: (name, hostPath) =>
      auditOperation(log, { event: 'workspace.create' }, () => workspaces.create(name, hostPath)).finally(
        deps.onWorkspacesChanged,
      ),
    createDefault: () => workspaces.createDefaultTaskWorkspace(),
    remove: (id) => removeWorkspace(deps, id).finally(deps.onWorkspacesChanged),
    pathExists: (id) => workspaces.pathExists(id),
    findMissing: (ids) => workspaces.findMissing(ids),
    ensureHostDir: (id) => workspaces.ensureHostDir(id),
    getDefaultRoot: async () => workspaces.getDefaultRoot(),
    setDefaultRoot: (path) => workspaces.setDefaultTaskRoot(path),
    listDirectory: (request) =>
      inFolder(request, isText(request?.relativePath), (root) =>
        listWorkspaceDirectory(folders, root, request.relativePath, request),
      ),
    locateFile: (request) =>
      inFolder(request, isText(request?.path) && Array.isArray(request.used), async (root) => {
        const file = await locateNamedFile(folders, root, request.path, request.used.filter(isText));
        if (!file) return INVALID;
        const path = await workspaces.presentPath(file.path);
        const found = await checkOnDrive(path, () => stat(path)).catch(() => undefined);
        return { ok: true as const, ...file, path, ...(found?.isDirectory() && { isFolder: true as const }) };
      }),
    searchFiles: (request) =>
      inFolder(request, isText(request?.query), (root) => searchWorkspaceFiles(folders, root, request.query, request)),
    findNewFiles: (request) =>
      inFolder(request, Number.isFinite(request?.since), async (root) => ({
        ok: true as const,
        files: await findNewFiles(folders, root, request.since),
      })),
    async resolveConversationDirectory(conversationId) {
      const hostPath = await resolveConversationProjectDir(conversationId);
      if (!hostPath) return { ok: true };
      const workspace = (await workspaces.list()).find((item) => folders.same(item.hostPath, hostPath));
      return { ok: true, hostPath, workspaceId: workspace?.id };
    },
  };
}

async function removeWorkspace({ workspaces, frameworks, log }: WorkspaceHandlersDeps, rawId: unknown): Promise<void> {
  const id = isText(rawId) ? rawId.trim() : '';
  if (!id) throw new Error('工作空间 id 无效');
  const operation = { event: 'workspace.remove', target: { type: 'workspace', id } };
  await auditOperation(log, operation, () => workspaces.remove(id));
  try {
    await frameworks.forgetWorkspace(id);
  } catch (error) {
    log.warn(`[workspace-remove] detach 失败 id=${id}: ${errorMessage(error)}`);
  }
}
