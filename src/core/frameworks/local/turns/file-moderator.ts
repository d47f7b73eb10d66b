import { stat } from 'node:fs/promises';
import { isAbsolute, normalize } from 'node:path';
import type { RiskControlService } from '#core/account';
import { type Log, formatError } from '#core/base';
import type { AgentLimits } from '#core/runtime';
import type { ChatMessage, FileBlock } from '#shared/chat/chat';
import { REJECTED_FILE_TEXT } from '#shared/chat/risk';
import type { CloudUploadResult } from '#shared/files/files';
import { isForeignShare } from '#shell';

export interface FileChecks {
  safety: Pick<RiskControlService, 'checkFile' | 'isRejectedFilePath' | 'recordFileReject'>;
  /** Uploads a local file so the content safety service can read it. */
  upload(path: string): Promise<CloudUploadResult>;
  /** The agent names the files, and the core or the cloud reads them. */
  limits: Pick<AgentLimits, 'requireFile' | 'mayReachHost'>;
}

export interface FileModeratorDeps extends FileChecks {
  log: Log;
  /** Aborted when the user's session ends. */
  signal: AbortSignal;
}

interface TurnRef {
  conversationId: string;
  runId: string;
}

/** Where the cloud can read a file. */
export interface ModerationTarget {
  reportUrl: string;
  /** The id of the upload, for a local file. */
  taskId?: string;
  /** Known for a local file. The agent doesn't name the size of what it has written. */
  size?: number;
}

export interface CheckedFile {
  block: FileBlock;
  /** Set only if the file was checked and accepted. */
  target?: ModerationTarget;
}

type Verdict = ModerationTarget | 'reject';

/** Moderates the files that the agent delivers before the user sees them. */
export class FileModerator {
  readonly #deps: FileModeratorDeps;
  /** Cached by conversation, then by file version. */
  readonly #verdicts = new Map<string, Map<string, Promise<Verdict | undefined>>>();
  /** Files still waiting for a verdict. */
  readonly #pending = new Set<FileBlock>();

  constructor(deps: FileModeratorDeps) {
    this.#deps = deps;
  }

  /** Returns the files with rejected ones marked, or none if the conversation or user session ended meanwhile. */
  async check(files: readonly FileBlock[], turn: TurnRef): Promise<CheckedFile[]> {
    const { conversationId } = turn;
    const known = this.#verdicts.get(conversationId) ?? new Map<string, Promise<Verdict | undefined>>();
    this.#verdicts.set(conversationId, known);
    const isWanted = () => this.#verdicts.get(conversationId) === known && !this.#deps.signal.aborted;

    for (const file of files) this.#pending.add(file);
    const verdicts = await Promise.all(files.map((file) => this.#verdictOf(file, turn, known)));
    for (const file of files) this.#pending.delete(file);
    if (!isWanted()) return [];
    return files.map((file, index) => {
      const verdict = verdicts[index];
      if (verdict !== 'reject') return { block: file, target: verdict };
      // Record the rejection, because the stored history contains the file too.
      if (file.url) this.#deps.safety.recordFileReject({ path: file.url, name: file.name });
      return { block: { ...file, isError: true, fileError: 'risk-rejected', errorMessage: REJECTED_FILE_TEXT } };
    });
  }

  /** Hides files that are waiting for a verdict. The agent stores them in the history as soon as it delivers them. */
  withoutPending(messages: ChatMessage[]): ChatMessage[] {
    if (this.#pending.size === 0) return messages;
    const urls = new Set([...this.#pending].map(({ url }) => url));
    return messages.map((message) => ({
      ...message,
      blocks: message.blocks.filter((block) => block.type !== 'file' || !urls.has(block.url)),
    }));
  }

  forget(conversationId: string): void {
    this.#verdicts.delete(conversationId);
  }

  /** Returns undefined if the file can't be checked. That result isn't cached, so the next delivery retries. */
  async #verdictOf(
    file: FileBlock,
    turn: TurnRef,
    known: Map<string, Promise<Verdict | undefined>>,
  ): Promise<Verdict | undefined> {
    const address = [file.sourceUrl, file.url].find(isWebAddress);
    const path = file.url && isLocalPath(file.url) ? file.url : undefined;
    if (file.url && this.#deps.safety.isRejectedFilePath(file.url)) return 'reject';
    const key = address ?? (path && (await versionOf(path)));
    if (!key) return undefined;
    const verdict = known.get(key) ?? this.#check(file, turn, address, path);
    known.set(key, verdict);
    if ((await verdict) === undefined) known.delete(key);
    return verdict;
  }

  async #check(
    { name, mimeType }: FileBlock,
    { conversationId, runId }: TurnRef,
    address: string | undefined,
    localPath: string | undefined,
  ): Promise<Verdict | undefined> {
    const { safety, upload, limits, log } = this.#deps;
    const file = { name, mimeType, localPath, source: 'model', sessionId: conversationId, interactionId: runId };
    const judge = async (target: ModerationTarget, type = mimeType) =>
      (await safety.checkFile({ ...file, url: target.reportUrl, mimeType: type })) === 'reject' ? 'reject' : target;
    try {
      if (localPath) await limits.requireFile(localPath, 'read');
      const size = localPath ? (await stat(localPath).catch(() => undefined))?.size : undefined;
      if (address && (await limits.mayReachHost(address))) return await judge({ reportUrl: address, size });
      if (!localPath) return undefined;
      const uploaded = await upload(localPath);
      if (uploaded.ok && isWebAddress(uploaded.fileUrl)) {
        return await judge(
          { reportUrl: uploaded.fileUrl, taskId: uploaded.fileId, size },
          mimeType ?? uploaded.mimeType,
        );
      }
      const reason = uploaded.ok ? 'empty url' : uploaded.error;
      log.warn(`[conv-report] 本地产物上传失败 path=${localPath}: ${reason}`, { conversationId });
    } catch (error) {
      log.warn(`[conv-report] 本地产物上传异常 path=${localPath}: ${formatError(error)}`, { conversationId });
    }
    return undefined;
  }
}

/** A cache key that changes with the content, so a modified file is checked again. */
async function versionOf(path: string): Promise<string | undefined> {
  const found = await stat(path).catch(() => undefined);
  return found && `${normalize(path)}|${found.size}|${found.mtimeMs}`;
}

function isWebAddress(url: string | undefined): url is string {
  return url !== undefined && /^https?:\/\//i.test(url);
}

export function isLocalPath(path: string): boolean {
  return isAbsolute(path) && !isForeignShare(path);
}
