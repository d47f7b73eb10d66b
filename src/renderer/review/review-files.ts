import type { ReviewDiffFile, ReviewDiffResult } from '#shared/files/review';

/** Much faster than `localeCompare` for thousands of files. */
const { compare } = new Intl.Collator();

export function reviewFileList(payload: ReviewDiffResult | undefined): ReviewDiffFile[] {
  return Object.values(payload?.gitDiff?.files ?? {}).sort((a, b) => compare(a.filePath, b.filePath));
}

const withoutTrailingSlashes = (path: string) => path.replace(/[\\/]+$/, '');

export function reviewFileDisplayName(filePath: string): string {
  return withoutTrailingSlashes(filePath).split(/[\\/]/).at(-1)!;
}

export function reviewFileDir(filePath: string): string {
  return withoutTrailingSlashes(filePath).replace(/[\\/]?[^\\/]*$/, '');
}

/** The file's folder relative to the workspace, or its absolute folder if it is outside. */
export function reviewFileRelativeDir(filePath: string, hostPath = ''): string {
  const file = withoutTrailingSlashes(filePath).replaceAll('\\', '/');
  const host = withoutTrailingSlashes(hostPath).replaceAll('\\', '/');
  const isInside = host && file.toLowerCase().startsWith(`${host.toLowerCase()}/`);
  return reviewFileDir(isInside ? file.slice(host.length + 1) : filePath);
}

/** Asks the agent to review the changes without touching them. */
export function reviewPrompt(files: readonly ReviewDiffFile[], hostPath: string | undefined): string {
  return [
    '请对当前工作空间的未提交代码变更做一次只读代码审查：',
    `- 工作空间目录：${hostPath || '（当前任务工作空间）'}`,
    `- 变更文件：${files.map(({ filePath }) => reviewFileDisplayName(filePath)).join('、')}`,
    '审查要求：',
    '1. 只读审查，不要修改任何文件，也不要执行 git add / commit / checkout 等写操作；',
    '2. 逐文件给出审查意见，每条包含：文件路径、位置（行号或函数名）、严重程度（高/中/低）、问题描述、修改建议；',
    '3. 重点关注正确性缺陷、边界条件、安全隐患与明显性能问题；',
    '4. 最后给出整体评价与风险提示。',
  ].join('\n');
}
