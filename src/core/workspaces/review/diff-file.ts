import type { ReviewDiffFile, ReviewDiffHunk, ReviewFileStatus } from '#shared/files/review';
import { type GitFilePatch, countLines } from './patch.ts';

const REVIEW_DIFF_MAX_LINES_PER_FILE = 5000;

/** The content read from an untracked file. */
export interface UntrackedContent {
  text: string;
  isBinary: boolean;
  /** `text` is only the start of the file. */
  isCut: boolean;
}

/** `isCut` tells that the patch has only the first changes of the file. */
export function toReviewDiffFile(patch: GitFilePatch, filePath: string, isCut = false): ReviewDiffFile {
  const { isNewFile, isDeletedFile, isBinary } = patch;
  const { hunks, isTruncated } = isBinary ? NOTHING : keepLines(patch.hunks, REVIEW_DIFF_MAX_LINES_PER_FILE);
  return {
    filePath,
    status: statusOf(patch),
    hunks,
    isNewFile,
    isDeletedFile,
    isBinary,
    isLargeFile: false,
    isTruncated: isTruncated || (isCut && !isBinary),
    isUntracked: false,
    ...countLines(hunks),
    lastEditTime: null,
  };
}

/** Joins the removal of a file with the addition of what has taken its place. */
export function joinPatches(removed: ReviewDiffFile, added: ReviewDiffFile): ReviewDiffFile {
  const hunks = [...removed.hunks, ...added.hunks];
  const isTruncated = removed.isTruncated || added.isTruncated;
  return { ...added, status: 'modified', isNewFile: false, hunks, isTruncated, ...countLines(hunks) };
}

/** Builds the diff of a new file, with every line added. Without `content`, the diff has no hunks. */
export function buildUntrackedFile(
  filePath: string,
  content: UntrackedContent | undefined,
  maxLines = REVIEW_DIFF_MAX_LINES_PER_FILE,
): ReviewDiffFile {
  const lines = content && !content.isBinary ? content.text.split('\n') : [];
  if (lines.at(-1) === '') lines.pop();
  const kept = lines.slice(0, maxLines).map((line) => `+${line}`);
  const hunk = { oldStart: 0, oldLines: 0, newStart: 1, newLines: kept.length, lines: kept };
  return {
    filePath,
    status: 'added',
    hunks: kept.length > 0 ? [hunk] : [],
    isNewFile: true,
    isDeletedFile: false,
    isBinary: content?.isBinary ?? false,
    isLargeFile: false,
    isTruncated: (content?.isCut ?? false) || kept.length < lines.length,
    isUntracked: true,
    linesAdded: kept.length,
    linesRemoved: 0,
    lastEditTime: null,
  };
}

const NOTHING = { hunks: [], isTruncated: false };

/** Keeps hunks up to the line limit, truncating the one that exceeds it. */
function keepLines(hunks: ReviewDiffHunk[], limit: number): { hunks: ReviewDiffHunk[]; isTruncated: boolean } {
  const kept: ReviewDiffHunk[] = [];
  let left = limit;
  for (const hunk of hunks) {
    if (hunk.lines.length > left) {
      const lines = startOfLines(hunk.lines, left);
      if (lines.length > 0) kept.push({ ...hunk, lines });
      return { hunks: kept, isTruncated: true };
    }
    kept.push(hunk);
    left -= hunk.lines.length;
  }
  return { hunks: kept, isTruncated: false };
}

/** Cuts both sides at the same row: git lists all removed lines of a change first, which would look like a deletion. */
function startOfLines(lines: string[], limit: number): string[] {
  let top = 0;
  let removed = 0;
  let added = 0;
  const rows = lines.map((line) => {
    if (line.startsWith('\\')) return top + Math.max(removed, added) - 1;
    if (line.startsWith('+')) return top + added++;
    if (line.startsWith('-') && added === 0) return top + removed++;
    top += Math.max(removed, added);
    removed = line.startsWith('-') ? 1 : 0;
    added = 0;
    return removed ? top : top++;
  });
  const end = rows.toSorted((a, b) => a - b)[limit]!;
  return lines.filter((_, index) => rows[index]! < end);
}

function statusOf({ isNewFile, isDeletedFile, isBinary, path, oldPath }: GitFilePatch): ReviewFileStatus {
  if (isNewFile) return 'added';
  if (isDeletedFile) return 'deleted';
  return path !== oldPath && !isBinary ? 'renamed' : 'modified';
}
