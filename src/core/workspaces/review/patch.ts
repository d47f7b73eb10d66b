import type { ReviewDiffHunk } from '#shared/files/review';

export interface GitFilePatch {
  /** Relative to the repository root. */
  path: string;
  oldPath: string;
  isNewFile: boolean;
  isDeletedFile: boolean;
  isBinary: boolean;
  hunks: ReviewDiffHunk[];
  linesAdded: number;
  linesRemoved: number;
  isTruncated: false;
}

const FILE_HEADER = 'diff --git ';

export function parseGitDiffPatch(text: string): GitFilePatch[] {
  const files: GitFilePatch[] = [];
  let file: GitFilePatch | undefined;
  let hunk: ReviewDiffHunk | undefined;
  for (const line of text.split('\n')) {
    if (line.startsWith(FILE_HEADER)) {
      file = openFile(line.slice(FILE_HEADER.length));
      files.push(file);
      hunk = undefined;
    } else if (!file) {
      continue;
    } else if (line.startsWith('@@')) {
      const next = parseHunkHeader(line);
      if (next) file.hunks.push((hunk = next));
    } else if (hunk) {
      if (/^[ +\-\\]/.test(line)) hunk.lines.push(line);
    } else {
      readFileLine(file, line);
    }
  }
  for (const each of files) Object.assign(each, countLines(each.hunks));
  return files;
}

export function parseHunkHeader(line: string): ReviewDiffHunk | undefined {
  const match = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/.exec(line);
  if (!match) return undefined;
  const [oldStart, oldLines, newStart, newLines] = match.slice(1).map((count) => Number(count ?? 1));
  return { oldStart: oldStart!, oldLines: oldLines!, newStart: newStart!, newLines: newLines!, lines: [] };
}

export function countLines(hunks: ReviewDiffHunk[]): { linesAdded: number; linesRemoved: number } {
  let linesAdded = 0;
  let linesRemoved = 0;
  for (const { lines } of hunks) {
    for (const line of lines) {
      if (line.startsWith('+')) linesAdded += 1;
      else if (line.startsWith('-')) linesRemoved += 1;
    }
  }
  return { linesAdded, linesRemoved };
}

const ESCAPES: Record<string, string> = { t: '\t', n: '\n', r: '\r' };

/** Git quotes paths with special characters and escapes non-ASCII bytes in octal. */
export function unquoteGitPath(text: string): string {
  const path = text.trim();
  if (path.length < 2 || !path.startsWith('"') || !path.endsWith('"')) return path;
  return path.slice(1, -1).replaceAll(/((?:\\[0-7]{1,3})+)|\\(.?)/gs, (_, bytes?: string, escaped = '') => {
    if (!bytes) return ESCAPES[escaped] ?? escaped;
    const codes = bytes.slice(1).split('\\');
    return Buffer.from(codes.map((code) => Number.parseInt(code, 8) % 256)).toString('utf8');
  });
}

/** Assumes that both sides of the header have the same path. If they differ, later lines correct each one. */
function openFile(header: string): GitFilePatch {
  const middle = header.length >> 1;
  const oldPath = sidePath(header.slice(0, middle), 'a/');
  const path = sidePath(header.slice(middle + 1), 'b/');
  return {
    path: path || oldPath,
    oldPath: oldPath || path,
    isNewFile: false,
    isDeletedFile: false,
    isBinary: false,
    hunks: [],
    linesAdded: 0,
    linesRemoved: 0,
    isTruncated: false,
  };
}

function readFileLine(file: GitFilePatch, line: string): void {
  if (line.startsWith('new file mode')) file.isNewFile = true;
  else if (line.startsWith('deleted file mode')) file.isDeletedFile = true;
  else if (line.startsWith('Binary files') || line.startsWith('GIT binary patch')) file.isBinary = true;
  else if (line.startsWith('rename from ')) file.oldPath = unquoteGitPath(line.slice(12));
  else if (line.startsWith('rename to ')) file.path = unquoteGitPath(line.slice(10));
  else if (line.startsWith('--- ')) file.oldPath = sidePath(line.slice(4), 'a/') || file.oldPath;
  else if (line.startsWith('+++ ')) file.path = sidePath(line.slice(4), 'b/') || file.path;
}

/** Returns an empty string for /dev/null, which marks the missing side of an added or deleted file. */
function sidePath(header: string, prefix: string): string {
  const path = unquoteGitPath(header);
  if (path === '/dev/null') return '';
  return path.startsWith(prefix) ? path.slice(prefix.length) : path;
}
