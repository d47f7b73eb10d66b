import { expect, test } from 'vitest';
import { createToastStore } from './toast.ts';

test('a notice comes back after the toast that has replaced it', () => {
  const { getState } = createToastStore();
  const shown = () => getState().toast?.message;
  const close = () => getState().clearToast(getState().toast!.id);
  getState().showToast('文件夹已不在原处', 10_000, { isNotice: true });
  getState().showToast('已开始执行');
  expect(shown()).toBe('已开始执行');
  close();
  expect(shown()).toBe('文件夹已不在原处');
  close();
  expect(shown()).toBeUndefined();

  for (const name of ['甲', '乙', '丙']) getState().showLastingToast(`${name}下载失败`);
  getState().showToast('已复制');
  close();
  expect(getState().toast).toMatchObject({ message: '丙下载失败', durationMs: Infinity });
  close();
  expect(shown()).toBe('乙下载失败');
  // The next user must not see it.
  getState().clearLastingToasts();
  expect(shown()).toBeUndefined();
});
