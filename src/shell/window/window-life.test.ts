import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WindowBrowser } from './window-browser.ts';
import { WindowLife } from './window-life.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp() {
  let close = (_hasCrashed: boolean) => {};
  const start = vi.fn((): WindowBrowser => {
    const crashed = new Promise<boolean>((resolve) => (close = resolve));
    const opened = start.mock.calls.length === 2 ? crashed.then(() => Promise.reject(new Error())) : Promise.resolve();
    const closed = crashed.then(() => opened);
    return { opened, closed, crashed, end: async () => undefined } as unknown as WindowBrowser;
  });
  const outlivesWindow = vi.fn(async () => false);
  let launchAgain = async () => {};
  const onShowFailed = vi.fn();
  const focus = vi.fn(async () => undefined);
  const life = new WindowLife({
    instance: { setWindow: (window) => void (launchAgain = async () => window?.focus()) },
    start,
    outlivesWindow,
    focus,
    onClosed() {},
    onReopened() {},
    onShowFailed,
  });
  const closeWith = async (hasCrashed: boolean, waitMs = 5000) => {
    close(hasCrashed);
    await vi.advanceTimersByTimeAsync(waitMs);
  };
  return { life, start, outlivesWindow, focus, launchAgain: () => launchAgain(), onShowFailed, closeWith };
}

test('a window that has crashed opens again, even if the next one crashes at its start, but not in an endless loop', async () => {
  const { life, start, outlivesWindow, closeWith } = setUp();
  for (let crash = 0; crash < 3; crash += 1) await closeWith(true);
  expect([start.mock.calls.length, outlivesWindow.mock.calls.length]).toEqual([4, 0]);
  await closeWith(true);
  await life.ended;
  expect(start).toHaveBeenCalledTimes(4);
});

test('a window that the user has closed does not open again', async () => {
  const { life, start, closeWith } = setUp();
  await closeWith(false);
  await life.ended;
  expect(start).toHaveBeenCalledOnce();
});

test('quitting ends the recovery', async () => {
  const { life, start, closeWith } = setUp();
  await closeWith(true, 100);
  await life.dispose();
  await vi.advanceTimersByTimeAsync(5000);
  await life.ended;
  expect(start).toHaveBeenCalledOnce();
});

test('a window that fails to open again leaves the application running, and can be asked for once more', async () => {
  const { life, start, outlivesWindow, closeWith } = setUp();
  outlivesWindow.mockResolvedValue(true);
  await closeWith(false);
  const asked = expect(life.show()).rejects.toThrow();
  await vi.advanceTimersByTimeAsync(0);
  expect([start.mock.calls.length, life.isOpen]).toEqual([2, true]);
  await closeWith(false);
  await asked;
  expect(life.isOpen).toBe(false);
  await life.show();
  expect([start.mock.calls.length, life.isOpen]).toEqual([3, true]);
});

test('a window that quitting ends while it opens is no failure', async () => {
  const { life, outlivesWindow, closeWith } = setUp();
  outlivesWindow.mockResolvedValue(true);
  await closeWith(false);
  const asked = life.show();
  await vi.advanceTimersByTimeAsync(0);
  await life.dispose();
  await closeWith(false);
  await asked;
});

test('a second launch does not wait forever for a window that hangs', async () => {
  const { focus, launchAgain, onShowFailed } = setUp();
  await vi.advanceTimersByTimeAsync(0);
  focus.mockReturnValue(new Promise(() => {}));
  const launched = launchAgain();
  await vi.advanceTimersByTimeAsync(15_000);
  await launched;
  expect(onShowFailed.mock.calls).toMatchObject([[{ message: expect.stringContaining('没有响应') }]]);
});
