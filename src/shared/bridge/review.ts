import type { ReviewBranchList, ReviewDiffResult, ReviewWatch } from '../files/review.ts';
import { operation, push } from './define.ts';
import type { FolderOwner } from './files.ts';

/** Git operations in a workspace folder. */
export const review = {
  getDiff: operation<(owner: FolderOwner) => Promise<ReviewDiffResult>>(),
  listBranches: operation<(owner: FolderOwner) => Promise<ReviewBranchList>>(),
  switchBranch: operation<(owner: FolderOwner, checkoutRef: string) => Promise<void>>(),
  /** Pushes `changed` until `unwatch` is called or the page unloads. */
  watch: operation<(owner: FolderOwner) => Promise<ReviewWatch>>(),
  unwatch: operation<(watchId: string) => Promise<void>>(),

  changed: push<{ watchId: string }>(),
};
