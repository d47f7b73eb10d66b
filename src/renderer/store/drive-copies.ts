import { type DriveRenewal, sentCopiesIn } from '#shared/drive/files';
import { DRIVE_COPY_MAY_BE_OLD } from '#shared/drive/texts';
import { withTimeout } from '#shared/lib/async';
import type { StoreContext } from './context.ts';
import { hasChangesOf, useUnsavedTabs } from './unsaved-tabs.ts';
import { isComposerInCloud } from './uploads.ts';

/** A message, or another program that gets a file, doesn't wait longer for newer versions. */
export const RENEWAL_TIMEOUT_MS = 10_000;
const NOTICE_MS = 6000;
const MAY_BE_OLD = { isRenewed: false, mayBeOld: true };

type Context = Pick<StoreContext, 'zarn' | 'get'>;

/**
 * Brings those of a task's files up to date that are copies of drive files, except what the user is changing, or what the
 * task's agent may be working on.
 */
export async function renewDriveCopies(
  { zarn, get }: Context,
  files: readonly string[],
  taskId?: string,
): Promise<DriveRenewal> {
  const tabs = Object.values(useUnsavedTabs.getState());
  const paths = files.filter((path) => !tabs.some((tab) => hasChangesOf(tab, path)));
  // The agent of a cloud task has copies of its own.
  const localTaskId = isComposerInCloud(get(), taskId) ? undefined : taskId;
  if (paths.length === 0) return { isRenewed: false, mayBeOld: false };
  return zarn.cloudFiles.renewAttached(paths, localTaskId).catch(() => MAY_BE_OLD);
}

/**
 * Waits for `renewDriveCopies`, but not for long. The user hears of it if the versions may be old. Returns whether they may
 * be.
 */
export async function awaitRenewal(
  renewing: Promise<DriveRenewal>,
  showToast: StoreContext['showToast'],
): Promise<boolean> {
  const { mayBeOld } = await withTimeout(renewing, RENEWAL_TIMEOUT_MS, () => MAY_BE_OLD);
  if (mayBeOld) showToast(DRIVE_COPY_MAY_BE_OLD, NOTICE_MS);
  return mayBeOld;
}

/** Calls `renewDriveCopies` for the copies that a task has got with its questions. Returns undefined if there are none. */
export function renewTaskFiles(context: Context, taskId: string): Promise<DriveRenewal> | undefined {
  const copies = sentCopiesIn(context.get().messages[taskId] ?? []);
  return copies.length > 0 ? renewDriveCopies(context, copies, taskId) : undefined;
}
