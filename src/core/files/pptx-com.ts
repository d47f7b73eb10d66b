import { type Log, requireDrive, realPath } from '#core/base';
import { type FileScope, applySlideEdits, isReallyInside, toBase64 } from '#core/previews';
import { resolveConversationFilePath, resolveWorkspaceFilePath } from '#core/workspaces';
import type { AreaHandlers } from '#shared/bridge/contract';
import type { PptComRequest, PptComResult } from '#shared/bridge/pptx-com';
import { errorCode } from '#shared/lib/errors';
import { textOf } from '#shared/lib/fields';
import type { Platform } from '#shell';
import { isRejectedFile } from './file-safety.ts';
import type { OpenFilesDeps } from './open-files.ts';

interface PptxComDeps extends Pick<
  OpenFilesDeps,
  'folders' | 'safety' | 'workspaces' | 'resolveConversationProjectDir' | 'userRoot'
> {
  log: Pick<Log, 'info' | 'warn' | 'writeAudit'>;
  automation: Platform['slideAutomation'];
}

export function createPptxComHandlers(deps: PptxComDeps): AreaHandlers<'pptxCom'> {
  const { log, safety, automation } = deps;
  const audit = (result: 'success' | 'failed', more: { errorCode?: string; details?: Record<string, unknown> }) =>
    log.writeAudit({ event: 'file.write-editor', source: 'renderer', result, target: { type: 'file' }, ...more });

  async function apply(request: PptComRequest): Promise<PptComResult> {
    if (typeof request !== 'object' || request === null) return { ok: false, error: '改动参数无效' };
    const { operations } = request;
    if (!textOf(request.path)) return { ok: false, error: '路径无效' };
    if (!Array.isArray(operations) || operations.length === 0) return { ok: false, error: '没有可应用的改动' };
    const file = await resolveFile(deps, request);
    if (!file) return { ok: false, error: '无法解析文件路径，请先选择工作空间' };
    for (const path of new Set([file.named, file.real])) {
      if (await isRejectedFile(safety, path)) return { ok: false, error: '文件非法，暂不支持编辑' };
    }

    const outcome = await applySlideEdits({ log, automation }, file.real, operations);
    if (!outcome.ok) {
      audit('failed', { errorCode: 'PPT_COM_APPLY_FAILED' });
      return outcome;
    }
    const { provider, bytes } = outcome;
    audit('success', { details: { source: 'ppt-com', provider, bytes: bytes.length } });
    return { ok: true, base64: await toBase64(bytes), provider };
  }

  return {
    apply: (request) =>
      apply(request).catch((error: unknown) => {
        audit('failed', { errorCode: errorCode(error) ?? 'UNKNOWN' });
        throw error;
      }),
  };
}

/** The conversation's folder counts only if the request names no known workspace. */
async function resolveFile(deps: PptxComDeps, { path, workspaceId, conversationId }: PptComRequest) {
  const { folders } = deps;
  async function verified(named: string | null | undefined, roots: Pick<FileScope, 'hostPath' | 'extraRoots'>) {
    if (!named) return undefined;
    const real = await requireDrive(named)
      .then(() => realPath(named))
      .catch(() => undefined);
    return real && (await isReallyInside({ folders, ...roots }, real)) ? { named, real } : undefined;
  }

  const known = textOf(workspaceId) ? await deps.workspaces.list() : [];
  const workspace = known.find(({ id }) => id === textOf(workspaceId));
  if (workspace) {
    const { hostPath, runtimePath } = workspace;
    const extraRoots = [runtimePath, deps.userRoot() ?? ''];
    return verified(resolveWorkspaceFilePath(folders, hostPath, path, extraRoots), { hostPath, extraRoots });
  }
  const hostPath = textOf(conversationId) && (await deps.resolveConversationProjectDir(conversationId!));
  return hostPath ? verified(resolveConversationFilePath(folders, hostPath, path), { hostPath }) : undefined;
}
