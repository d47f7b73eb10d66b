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
  const life = new WindowLife({
    instance: { setWindow() {} },
    start,
    outlivesWindow,
    focus: async () => undefined,
    onClosed() {},
    onReopened() {},
    onShowFailed() {},
  });
  const closeWith = async (hasCrashed: boolean, waitMs = 5000) => {
    close(hasCrashed);
    await vi.advanceTimersByTimeAsync(waitMs);
  };
  return { life, start, outlivesWindow, closeWith };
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
