/*
 * Creates the one browsing store that the files page and its operations share, and keeps the state
 * of the page itself: whether it is open, its dialog, the authorization and running work. The
 * chosen tab is carried over between sessions in localStorage. The helpers below are what
 * operations call before a write and after a transfer, and they choose between dialog, report and
 * refresh by whether the page is open.
 */
import { create } from 'zustand';
import type { CloudDriveAuthState } from '#shared/drive/files';
import { DRIVE_SPACE_FULL } from '#shared/drive/texts';
import { zarn } from '../../bridge/zarn.ts';
import { showToast, userSwitch } from '../../store/index.ts';
import { readStored, writeStored } from '../../store/page-storage.ts';
import { reportFailedTransfer, warnToast } from '../../transfers/index.ts';
import type { FilesPageEntry } from '../entries.ts';
import { createBrowsing } from './browsing.ts';

export const browsing = createBrowsing(zarn, (text) => showToast(text, 3600));
export const { useBrowsing } = browsing;

const TAB_KEY = 'zarn.files-tab';
// Restored before the subscription starts, so the value just read isn't written back.
if (readStored(localStorage, TAB_KEY) === 'local') useBrowsing.setState({ tab: 'local' });
useBrowsing.subscribe(({ tab }, before) => {
  // The subscriber runs on each change of the browsing state, such as every page loaded, so
  // unchanged tabs are filtered out.
  if (tab !== before.tab) writeStored(localStorage, TAB_KEY, tab);
});

type FilesDialog =
  | { kind: 'new-folder' }
  | { kind: 'copy'; source: FilesPageEntry }
  | { kind: 'delete'; entries: FilesPageEntry[] }
  | { kind: 'folder-blocked'; title: string; text: string }
  | { kind: 'offer'; isFull: boolean };

interface PageState {
  isOpen: boolean;
  auth?: CloudDriveAuthState;
  dialog?: FilesDialog;
  isCopying: boolean;
  /** The entry whose local file is being uploaded. */
  uploadingId: string;
}

const INITIAL: PageState = { isOpen: false, isCopying: false, uploadingId: '' };

/** Outlives the page, because its transfers do. */
export const usePage = create(() => INITIAL);

export const showDialog = (dialog?: FilesDialog) => usePage.setState({ dialog });

// Clears both stores when the user changes, so that nothing of the previous one is shown. The tab
// survives, and the page counts as closed.
userSwitch.register({
  reset() {
    browsing.reset();
    usePage.setState(INITIAL, true);
  },
});

/**
 * False while the state is still unknown or the drive isn't configured, so ensureCloudSpace lets a
 * write go ahead then.
 */
export const isSignedOut = (auth: CloudDriveAuthState | undefined) => !!auth?.configured && auth.phase !== 'authorized';

export function authorize(): void {
  zarn.cloudFiles.authorize().catch(() => warnToast('无法开始授权，请稍后重试'));
}

/** Returns whether the drive can take writes. If it needs an authorization, that is started. */
export function ensureCloudSpace(): boolean {
  if (!isSignedOut(usePage.getState().auth)) return true;
  // Not waited for. The caller gives up, and the user has to repeat the action once authorized.
  authorize();
  return false;
}

export function handleSpaceFull(): void {
  // A dialog belongs to the open page, so a transfer that ends after it was closed reports the
  // full drive another way.
  if (usePage.getState().isOpen) showDialog({ kind: 'offer', isFull: true });
  else reportFailedTransfer(DRIVE_SPACE_FULL, '');
}

export function finishTransfer(): void {
  // With the page closed there is no list to keep up to date.
  if (usePage.getState().isOpen) browsing.refreshCloud();
}
