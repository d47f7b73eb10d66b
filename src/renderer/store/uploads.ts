import type { NamedPath } from '#shared/bridge/files';
import { envOfConversation } from '#shared/chat/conversation-ids';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { type ComposerUploadState, fileKey, type UploadStates } from '../chat-model/composer-draft.ts';
import type { AppState } from './app-store.ts';
import type { StoreContext } from './context.ts';
import { newTaskEnvironment } from './environment.ts';

const FILE_RISK_REJECT_TEXT = '文件包含不合规内容';
/** The agent on this computer can read what is in its folder, however large it is. */
const TOO_LARGE_HINT = '（可以把它所在的文件夹选为工作空间，再在问题里写出文件名）';
/** The address of a copy is valid for a week. */
const COPY_LIFETIME_MS = 6 * 24 * 3600_000;

type UploadOutcome = Exclude<ComposerUploadState, { status: 'uploading' }>;

/** `conversationId` is undefined for the composer of a new task. Neither function rejects. */
export interface UploadsSlice {
  /** Uploads the file, or joins its running upload. In the cloud environment the copy is also moderated. */
  startUpload(path: string, conversationId: string | undefined): Promise<UploadOutcome>;
  /** Resolves once every file has an outcome. Files that already have one are not uploaded again. */
  resolveUploads(files: NamedPath[], known: UploadStates, conversationId: string | undefined): Promise<UploadStates>;
}

export function createUploadsSlice({ zarn, get, user }: StoreContext): UploadsSlice {
  const inFlight = user.own(() => new Map<string, Promise<UploadOutcome>>());

  const modificationTime = async (path: string) => (await zarn.files.stat(path).catch(() => undefined))?.modifiedAt;

  /**
   * The cloud agent has only the copy, which may be older than the file, or not moderated if it was made locally. In a
   * window that stays open while the computer sleeps, it may have expired.
   */
  async function isOutdated(path: string, state: ComposerUploadState, conversationId?: string): Promise<boolean> {
    if (state.status !== 'done' || !isComposerInCloud(get(), conversationId)) return false;
    if (Date.now() - state.uploadedAt > COPY_LIFETIME_MS) return true;
    const current = await modificationTime(path);
    return current !== undefined && current !== state.modifiedAt;
  }

  async function upload(path: string, isInCloud: boolean): Promise<UploadOutcome> {
    // The core forgets admissions when it quits, and a draft outlives that.
    await zarn.files.admitPaths([path]).catch(() => undefined);
    const modifiedAt = isInCloud ? await modificationTime(path) : undefined;
    const result = await zarn.files.uploadCloud(path);
    if (!result.ok) {
      const { error, isFinal } = result;
      return { status: 'failed', error: isFinal && !isInCloud ? error + TOO_LARGE_HINT : error, isFinal };
    }
    const { name, fileId, fileUrl, mimeType } = result;
    const check = isInCloud
      ? await zarn.files.riskCheck({ name, mimeType, url: fileUrl, localPath: path }).catch(() => undefined)
      : undefined;
    if (check?.decision === 'reject') return { status: 'failed', error: FILE_RISK_REJECT_TEXT, isFinal: true };
    return { status: 'done', fileId, fileUrl, mimeType, uploadedAt: Date.now(), modifiedAt };
  }

  function startUpload(path: string, conversationId: string | undefined): Promise<UploadOutcome> {
    const uploads = inFlight();
    const isInCloud = isComposerInCloud(get(), conversationId);
    const key = `${isInCloud}:${fileKey(path)}`;
    const running =
      uploads.get(key) ??
      upload(path, isInCloud)
        .catch((error): UploadOutcome => ({ status: 'failed', error: friendlyIpcErrorMessage(error, '上传失败') }))
        .finally(() => uploads.delete(key));
    uploads.set(key, running);
    return running;
  }

  return {
    startUpload,
    async resolveUploads(files, known, conversationId) {
      const outcomes = files.map(async ({ path }) => {
        const state = known[fileKey(path)];
        const isKept = state && isSettled(state) && !(await isOutdated(path, state, conversationId));
        return [fileKey(path), isKept ? state : await startUpload(path, conversationId)] as const;
      });
      return Object.fromEntries(await Promise.all(outcomes));
    },
  };
}

export function isComposerInCloud(state: AppState, conversationId: string | undefined): boolean {
  if (!conversationId) return newTaskEnvironment(state) === '云端';
  // A new conversation isn't listed yet, and the user may have left its environment.
  const row = state.conversations.find(({ id }) => id === conversationId);
  return envOfConversation(row ?? { id: conversationId }) === '云端';
}

/** Sending a message uploads its other files, also those that have failed, since the network may be back. */
function isSettled(state: ComposerUploadState | undefined): boolean {
  return state?.status === 'done' || (state?.status === 'failed' && state.isFinal === true);
}

export function areUploadsSettled(files: NamedPath[], states: UploadStates): boolean {
  return files.every(({ path }) => isSettled(states[fileKey(path)]));
}

/** Explains the first failed upload, if there is one. */
export function uploadFailureNotice(files: NamedPath[], states: UploadStates): string | undefined {
  for (const { name, path } of files) {
    const state = states[fileKey(path)];
    if (state?.status !== 'failed') continue;
    return state.error === FILE_RISK_REJECT_TEXT
      ? `文件「${name}」未通过安全审核（${FILE_RISK_REJECT_TEXT}），请移除后重新发送`
      : `文件上传失败：${state.error}`;
  }
  return undefined;
}
