export type ReviewFileStatus = 'added' | 'deleted' | 'modified' | 'renamed';

export interface ReviewDiffHunk {
  oldStart: number;
  oldLines: number;
  newStart: number;
  newLines: number;
  /** Each begins with " ", "+", "-" or, for git's own remark, "\". */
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
  /** Not all of the change is here. */
  isTruncated: boolean;
  isUntracked: boolean;
  linesAdded: number;
  linesRemoved: number;
  lastEditTime: null;
}

/** What changed in a folder since its last commit. */
export interface ReviewDiffResult {
  type: 'list';
  turns: [];
  /** Absent when nothing changed. */
  gitDiff?: {
    stats: { filesChanged: number; linesAdded: number; linesRemoved: number };
    /** By absolute path. */
    files: Record<string, ReviewDiffFile>;
  };
}

export interface ReviewBranch {
  name: string;
  /** Names the branch when it is switched to. */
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
  /** Empty when it can't be read. */
  branch: string;
}
