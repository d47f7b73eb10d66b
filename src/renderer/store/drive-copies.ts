import { isHttpUrl } from '#shared/files/preview-targets';
import { withTimeout } from '#shared/lib/async';
import type { StoreContext } from './context.ts';
import { hasChangesOf, useUnsavedTabs } from './unsaved-tabs.ts';
import { isComposerInCloud } from './uploads.ts';

/** A message, or another program that gets a file, doesn't wait longer for newer versions. */
export const RENEWAL_TIMEOUT_MS = 10_000;
const NOTICE_MS = 6000;

type Context = Pick<StoreContext, 'zarn' | 'get'>;

/**
 * Brings those of a task's files up to date that are copies of drive files, except what the user is changing, or what the
 * task's agent may be working on. Resolves to whether there were newer versions.
 */
export async function renewDriveCopies(
  { zarn, get }: Context,
  files: readonly string[],
  taskId?: string,
): Promise<boolean> {
  const tabs = Object.values(useUnsavedTabs.getState());
  const paths = files.filter((path) => !isHttpUrl(path) && !tabs.some((tab) => hasChangesOf(tab, path)));
  // The agent of a cloud task has copies of its own.
  const localTaskId = isComposerInCloud(get(), taskId) ? undefined : taskId;
  return paths.length > 0 && zarn.cloudFiles.renewAttached(paths, localTaskId).catch(() => false);
}

/** Waits for `renewDriveCopies`, but not for long. The user hears of it if the versions may be old. */
export function awaitRenewal(renewing: Promise<boolean>, showToast: StoreContext['showToast']): Promise<boolean> {
  return withTimeout(renewing, RENEWAL_TIMEOUT_MS, () => {
    showToast('云空间没有及时响应，使用的是这台电脑上的副本，可能不是最新版本', NOTICE_MS);
    return false;
  });
}

/** Calls `renewDriveCopies` for the files that a task has got with its questions. Returns undefined if there are none. */
export function renewTaskFiles(context: Context, taskId: string): Promise<boolean> | undefined {
  const questions = (context.get().messages[taskId] ?? []).filter(({ role }) => role === 'user');
  const files = questions.flatMap(({ blocks }) =>
    blocks.flatMap((block) => (block.type === 'file' && block.url) || []),
  );
  return files.length > 0 ? renewDriveCopies(context, [...new Set(files)], taskId) : undefined;
}
