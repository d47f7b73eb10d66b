import type { ReviewBranchList, ReviewDiffResult, ReviewWatch } from '../files/review.ts';
import { operation, push } from './define.ts';
import type { FolderOwner } from './files.ts';

/** Git in the folder of a workspace. */
export const review = {
  getDiff: operation<(owner: FolderOwner) => Promise<ReviewDiffResult>>(),
  listBranches: operation<(owner: FolderOwner) => Promise<ReviewBranchList>>(),
  switchBranch: operation<(owner: FolderOwner, checkoutRef: string) => Promise<void>>(),
  /** Changes are pushed until the watch is ended; it also ends with the page. */
  watch: operation<(owner: FolderOwner) => Promise<ReviewWatch>>(),
  unwatch: operation<(watchId: string) => Promise<void>>(),

  changed: push<{ watchId: string }>(),
};
