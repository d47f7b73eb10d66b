import { statSync } from 'node:fs';
import { join } from 'node:path';
import { isWaitingForDrive } from '#core/base';
import { type DownloadCloudFile, sanitizeFileName } from '#core/drive';
import { PHONE_MEDIA_FOLDERS } from '#shared/agent/protocol';
import type { MobileFile } from '../frames/signals.ts';

/** An older file of the same name belongs to an earlier message. */
const COPY_MAX_AGE_MS = 30_000;

export interface PhoneFilesDeps {
  download: DownloadCloudFile;
  cloudFileDestDir(): string;
  /** Where the gateway's channel saves the files of a turn that has no workspace. */
  channelMediaDir(): string;
  /** Whether the folder is a registered workspace, or the default folder of a phone conversation. */
  isTaskFolder(path: string): boolean;
}

/**
 * The frame names the folder, so it is trusted only if it is one of ours. Looking into it would block the event loop while
 * its drive doesn't answer.
 */
function trustedFolder({ isTaskFolder }: PhoneFilesDeps, path: string | undefined): string | undefined {
  return path && isTaskFolder(path) && !isWaitingForDrive(path) ? path : undefined;
}

function safeName({ name }: MobileFile): string {
  return sanitizeFileName(name.split(/[\\/]/).at(-1));
}

function isFreshFile(path: string): boolean {
  try {
    const stats = statSync(path);
    return stats.isFile() && Date.now() - stats.mtimeMs < COPY_MAX_AGE_MS;
  } catch {
    return false;
  }
}

/**
 * Points each file at the copy that the gateway's channel has saved, if there is one. `sentNames` holds the names of
 * earlier files, and gets the new ones.
 */
export function withSavedCopies(
  deps: PhoneFilesDeps,
  files: MobileFile[],
  sentNames: Map<string, true>,
  workspacePath?: string,
): MobileFile[] {
  if (files.length === 0) return files;
  const workspace = trustedFolder(deps, workspacePath);
  const folders = [...(workspace ? [join(workspace, PHONE_MEDIA_FOLDERS.ofTask)] : []), deps.channelMediaDir()];
  const names = files.map(safeName);
  // A phone may give all its photos the same name. It can't be told which of them a copy is.
  const isUnique = (name: string) => !sentNames.has(name) && names.indexOf(name) === names.lastIndexOf(name);
  const found = files.map((file) => {
    const name = safeName(file);
    const copy = isUnique(name) ? folders.map((folder) => join(folder, name)).find(isFreshFile) : undefined;
    return copy ? { ...file, url: copy, sourceUrl: file.url } : file;
  });
  for (const name of names) sentNames.set(name, true);
  return found;
}

/** Downloads the files that have no copy. Returns undefined if none of them arrived. Never rejects. */
export async function downloadMissing(
  deps: PhoneFilesDeps,
  files: MobileFile[],
  workspacePath?: string,
): Promise<MobileFile[] | undefined> {
  const download = async (file: MobileFile) => {
    const destDir = trustedFolder(deps, workspacePath) ?? deps.cloudFileDestDir();
    return deps.download({ url: file.url, destDir, fileName: safeName(file) });
  };
  let result: MobileFile[] | undefined;
  for (const [index, file] of files.entries()) {
    const outcome = file.sourceUrl ? undefined : await download(file).catch(() => undefined);
    if (outcome?.ok) result = (result ?? files).with(index, { ...file, url: outcome.path, sourceUrl: file.url });
  }
  return result;
}
