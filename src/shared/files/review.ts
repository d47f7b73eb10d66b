export type ReviewFileStatus = 'added' | 'deleted' | 'modified' | 'renamed';

export interface ReviewDiffHunk {
  oldStart: number;
  oldLines: number;
  newStart: number;
  newLines: number;
  /** Each starts with " ", "+", "-" or, for git's "No newline" marker, "\". */
  lines: string[];
}

export interface ReviewDiffFile {
  filePath: string;
  status: ReviewFileStatus;
  hunks: ReviewDiffHunk[];
  isNewFile: boolean;
  isDeletedFile: boolean;
  isBinary: boolean;
  isLargeFile: false;
  /** The hunks are incomplete. */
  isTruncated: boolean;
  isUntracked: boolean;
  linesAdded: number;
  linesRemoved: number;
  lastEditTime: null;
}

/** The uncommitted changes in a folder. */
export interface ReviewDiffResult {
  type: 'list';
  turns: [];
  /** Changes within submodules aren't listed. Set only when nothing else changed. */
  hasSubmodules?: true;
  /** Absent when nothing changed. */
  gitDiff?: {
    stats: { filesChanged: number; linesAdded: number; linesRemoved: number };
    /** Keyed by absolute path. */
    files: Record<string, ReviewDiffFile>;
  };
}

export interface ReviewBranch {
  name: string;
  /** The ref to pass to `switchBranch`. */
  checkoutRef: string;
}

export interface ReviewBranchList {
  /** "HEAD" when no branch is checked out. */
  current: string;
  local: ReviewBranch[];
  remote: ReviewBranch[];
}

export interface ReviewWatch {
  watchId: string;
  /** Empty if the branch can't be determined. */
  branch: string;
}
