import type { ZarnApi } from '#shared/bridge/contract';
import { joinWorkspaceRelativePath } from '#shared/files/preview-targets';
import { openFailureText } from '../../bridge/errors.ts';
import { passOn } from '../../store/unsaved-tabs.ts';
import { DRIVE_PATH, resolveMarkdownLinkPath, splitRelativePath } from './link-path.ts';

export type OpenPath = (target: { kind: 'file' | 'directory'; absolutePath: string }) => void;

export interface LinkSource {
  /** The Markdown file. */
  path: string;
  workspaceId?: string;
  conversationId?: string;
  openPath?: OpenPath;
}

export interface OpenLinkDeps {
  zarn: {
    files: Pick<ZarnApi['files'], 'stat' | 'openPath'>;
    workspaces: Pick<ZarnApi['workspaces'], 'listDirectory'>;
  };
  dock: {
    /** Web pages open in the browser. */
    openPreview(dockKey: string, path: string): void;
    openProjectFiles(dockKey: string, path: string): void;
  };
  showToast(message: string): void;
  folderOf(workspaceId: string | undefined, conversationId: string | undefined): Promise<string>;
}

const NOT_FOUND = '找不到该文件或目录';

/** Opens the file or folder that a link in a Markdown file refers to. */
export async function openMarkdownLink(deps: OpenLinkDeps, source: LinkSource, href: string): Promise<void> {
  const { zarn, dock, showToast } = deps;
  const target = resolveMarkdownLinkPath(href, source.path);
  if (!target) return;
  const path = target.absolute ?? target.relative;
  const dockKey = source.conversationId || 'none';

  /** Resolves to false if the workspace lists no such file or folder, and rejects if it can't be listed. */
  async function openRelative(written: string): Promise<boolean> {
    const { kind, relativePath } = (await findEntry(deps, source, written)) ?? {};
    if (!relativePath) return false;
    if (kind === 'directory') dock.openProjectFiles(dockKey, relativePath);
    else {
      const folder = await deps.folderOf(source.workspaceId, source.conversationId);
      dock.openPreview(dockKey, joinWorkspaceRelativePath(folder, relativePath));
    }
    return true;
  }

  if (!target.absolute && !DRIVE_PATH.test(path)) {
    try {
      if (!(await openRelative(path))) showToast(NOT_FOUND);
    } catch (error) {
      showToast(openFailureText(error));
    }
    return;
  }
  const stat = await zarn.files.stat(path).catch(() => undefined);
  if (source.openPath) return source.openPath({ kind: stat?.ok ? 'file' : 'directory', absolutePath: path });
  if (stat?.ok) return dock.openPreview(dockKey, path);
  // A tab usually holds an absolute path, which makes its relative links absolute too.
  const inner = await pathInWorkspace(deps, source, path);
  if (inner && (await openRelative(inner).catch(() => false))) return;
  await passOn(path, zarn.files.openPath).catch((error: unknown) => showToast(openFailureText(error)));
}

async function pathInWorkspace({ folderOf }: OpenLinkDeps, source: LinkSource, path: string) {
  const folder = await folderOf(source.workspaceId, source.conversationId).catch(() => undefined);
  const prefix = folder?.replaceAll('\\', '/').replace(/\/*$/, '/').toLowerCase();
  const slashed = path.replaceAll('\\', '/');
  return prefix && slashed.toLowerCase().startsWith(prefix) ? slashed.slice(prefix.length) : undefined;
}

/** A link may spell the name in other letter case. */
async function findEntry({ zarn }: OpenLinkDeps, { workspaceId, conversationId }: LinkSource, path: string) {
  const { parent, name } = splitRelativePath(path);
  for (let offset: number | undefined = 0; offset !== undefined;) {
    const request: Parameters<typeof zarn.workspaces.listDirectory>[0] = {
      workspaceId,
      conversationId,
      relativePath: parent,
      offset,
    };
    const listing = await zarn.workspaces.listDirectory(request);
    if (!listing.ok) throw new Error(listing.error);
    const entry =
      listing.entries.find((one) => one.name === name) ??
      listing.entries.find((one) => one.name.toLowerCase() === name.toLowerCase());
    if (entry) return entry;
    // The listing of a very large folder stops advancing.
    if (listing.nextOffset === offset) break;
    offset = listing.nextOffset;
  }
  return undefined;
}
