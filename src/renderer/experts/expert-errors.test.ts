import { expect, it } from 'vitest';
import { installErrorText, loadErrorText } from './expert-errors.ts';

const failure = (message: string) => Object.assign(new Error(message), { code: 'FRAMEWORK_EXPERT_REPO_UNAVAILABLE' });

it('names a full disk, and no other cause of a failed repository', () => {
  for (const textOf of [installErrorText, loadErrorText]) {
    expect(textOf(failure('磁盘空间不足，请清理后重试'))).toBe('磁盘空间不足，请清理后重试');
    expect(textOf(failure('socket hang up'))).toBe('专家仓库不可用，请稍后重试');
  }
});
