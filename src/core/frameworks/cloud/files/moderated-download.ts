import { type RiskControlService, riskFileKind } from '#core/account';
import { discardPath } from '#core/base';
import { type CloudDownloadResult, type DownloadCloudFile, moveToFreeName } from '#core/drive';
import { riskPendingDir, sweepRiskPendingDir } from './quarantine.ts';

const PROMOTE_FAILED_TEXT = '文件落盘失败';

export type FileVerdict = 'accept' | 'reject';

export interface CloudFileModerationInput {
  name: string;
  url: string;
  mimeType?: string;
  /** The quarantined copy of a video. */
  localPath?: string;
  sessionId: string;
  interactionId?: string;
}

export type CloudFileModerator = (file: CloudFileModerationInput) => Promise<FileVerdict>;

export interface ModeratedDownload {
  file: CloudFileModerationInput;
  destDir: string;

  download: DownloadCloudFile;
  moderate: CloudFileModerator;
  /** Asked after every wait. True ends the work. */
  isStale?: () => boolean;
}

export type DownloadOutcome =
  | { kind: 'local'; path: string }
  | { kind: 'rejected' | 'stale' }
  /** `cause` is set if the file is here but couldn't leave the quarantine. */
  | { kind: 'failed'; error: string; status?: number; cause?: unknown };

export const isVideo = (name: string, mimeType?: string) => riskFileKind(name, mimeType) === 'video';

/**
 * Downloads a file unless content safety rejects it. Most files are checked by their URL first. A video can only be
 * checked as a local file, so it stays in the quarantine until then.
 */
export async function downloadModerated(job: ModeratedDownload): Promise<DownloadOutcome> {
  const { file, destDir, moderate, isStale = () => false } = job;
  const downloadTo = (folder: string) =>
    job.download({ url: file.url, destDir: folder, fileName: file.name, conversationId: file.sessionId });
  const outcomeOf = (result: CloudDownloadResult): DownloadOutcome => {
    if (isStale()) return { kind: 'stale' };
    return result.ok ? { kind: 'local', path: result.path } : { ...result, kind: 'failed' };
  };

  if (!isVideo(file.name, file.mimeType)) {
    const verdict = await moderate(file);
    if (isStale()) return { kind: 'stale' };
    return verdict === 'reject' ? { kind: 'rejected' } : outcomeOf(await downloadTo(destDir));
  }

  await sweepRiskPendingDir(destDir);
  const quarantined = outcomeOf(await downloadTo(riskPendingDir(destDir)));
  if (quarantined.kind !== 'local') return quarantined;
  const verdict = await moderate({ ...file, localPath: quarantined.path });
  const discard = async (outcome: DownloadOutcome): Promise<DownloadOutcome> => {
    await discardPath(quarantined.path);
    return isStale() ? { kind: 'stale' } : outcome;
  };
  if (isStale() || verdict === 'reject') return discard({ kind: 'rejected' });
  try {
    return outcomeOf({ ok: true, path: await moveToFreeName(quarantined.path, destDir, file.name) });
  } catch (cause) {
    return discard({ kind: 'failed', error: PROMOTE_FAILED_TEXT, cause });
  }
}

/** Checks cloud files with content safety. A rejected URL is remembered, so it stays rejected after a restart. */
export function createCloudFileModerator(
  safety: Pick<RiskControlService, 'checkFile' | 'isRejectedFilePath' | 'recordFileReject'>,
): CloudFileModerator {
  return async (file) => {
    if (safety.isRejectedFilePath(file.url)) return 'reject';
    const verdict = await safety.checkFile({ ...file, source: 'model' });
    if (verdict === 'reject') safety.recordFileReject({ path: file.url, name: file.name });
    return verdict;
  };
}
