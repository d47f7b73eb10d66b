import { expect, test, vi } from 'vitest';
import type { Bounds, WindowPlacement, WindowState } from '#shell';
import { MainWindow } from './main-window.ts';
import type { SavedWindowState } from './ui-prefs.ts';

const WORK_AREA = { x: 0, y: 0, width: 1920, height: 1040 };
const LOGIN_BOUNDS = { x: 602, y: 175, width: 716, height: 690 };
const USUAL_BOUNDS = { x: 50, y: 60, width: 1200, height: 800 };

/** A fake desktop with one display that applies window changes immediately. */
function openWindow(saved?: SavedWindowState, titleBarHeight?: number) {
  let normalBounds: Bounds = { x: 0, y: 0, width: 800, height: 600 };
  let state: WindowState = 'normal';
  let report = (_placement: WindowPlacement): void => undefined;
  let display = WORK_AREA;
  const place = () => ({ bounds: state === 'maximized' ? display : normalBounds, state });
  /** Moves a maximized window, as the system does when the user presses its keys for that. */
  const moveTo = (other: Bounds) => {
    display = other;
    report(place());
  };
  const window = {
    getPlacement: async () => place(),
    getDisplays: async () => [{ bounds: { ...WORK_AREA, height: 1080 }, workArea: WORK_AREA, scaleFactor: 1 }],
    setBounds: async (bounds: Bounds) => {
      normalBounds = bounds;
      state = 'normal';
      report(place());
    },
    setState: async (next: WindowState) => {
      state = next;
      report(place());
      return state;
    },
    watch: async (listener: typeof report) => {
      report = listener;
    },
    close: async () => undefined,
  };
  const prefs = { setWindowState: vi.fn() };
  const onMaximizeChanged = vi.fn();
  const main = new MainWindow({ window, prefs, saved, titleBarHeight, log: { warn: vi.fn() }, onMaximizeChanged });
  return { main, window, prefs, place, moveTo, onMaximizeChanged };
}

test('every layout leaves room for a title bar that is added to it', async () => {
  const { main, place } = openWindow({ bounds: WORK_AREA, isMaximized: false }, 40);
  await main.setLoginWindow(false);
  expect(place().bounds).toEqual({ x: 0, y: 0, width: 1920, height: 1000 });
  await main.setLoginWindow(false, true);
  expect(place().bounds).toEqual({ x: 220, y: 20, width: 1480, height: 960 });
  main.dispose();
});

test('restores the previous bounds after login and never saves the login bounds', async () => {
  const { main, window, prefs, place } = openWindow({ bounds: USUAL_BOUNDS, isMaximized: false });
  await main.setLoginWindow(false);
  expect(place()).toEqual({ bounds: USUAL_BOUNDS, state: 'normal' });
  const moved = { ...USUAL_BOUNDS, x: 300 };
  await window.setBounds(moved);

  await main.setLoginWindow(true);
  expect(place().bounds).toEqual(LOGIN_BOUNDS);
  await main.setLoginWindow(false, true);
  await main.setLoginWindow(true);
  expect(prefs.setWindowState).toHaveBeenLastCalledWith({ bounds: moved, isMaximized: false });
  await main.setLoginWindow(false);
  expect(place().bounds).toEqual(moved);
  main.dispose();
});

test('a window closed maximized reopens maximized and keeps its restore bounds', async () => {
  const { main, prefs, place, onMaximizeChanged } = openWindow({ bounds: USUAL_BOUNDS, isMaximized: true });
  await main.setLoginWindow(false);
  expect(place().state).toBe('maximized');
  expect(prefs.setWindowState).toHaveBeenLastCalledWith({ bounds: USUAL_BOUNDS, isMaximized: true });

  expect(await main.handlers.toggleMaximize()).toBe(false);
  expect(place().bounds).toEqual(USUAL_BOUNDS);
  expect(await main.handlers.toggleMaximize(true)).toBe(true);
  expect(onMaximizeChanged.mock.calls).toEqual([[true], [false], [true]]);
  main.dispose();
});

test('a maximized window that was moved to another display opens there the next time', async () => {
  const { main, prefs, moveTo } = openWindow({ bounds: USUAL_BOUNDS, isMaximized: true });
  await main.setLoginWindow(false);
  moveTo({ ...WORK_AREA, x: 1920 });
  const moved = { ...USUAL_BOUNDS, x: 1920 };
  expect(prefs.setWindowState).toHaveBeenLastCalledWith({ bounds: moved, isMaximized: true });
  expect(main.normalBounds).toEqual(moved);
  main.dispose();
});

test.each([false, true])('discards saved bounds on a disconnected display (maximized: %s)', async (isMaximized) => {
  const { main, place } = openWindow({ bounds: { ...USUAL_BOUNDS, x: 4000 }, isMaximized });
  await main.setLoginWindow(false);
  expect(place().state).toBe(isMaximized ? 'maximized' : 'normal');
  await main.handlers.toggleMaximize(false);
  expect(place().bounds).toEqual({ x: 240, y: 78, width: 1440, height: 884 });
  main.dispose();
});
