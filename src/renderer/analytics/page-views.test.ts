/*
 * Checks how paths map to views, and which enter and quit events follow as the route, an overlay
 * and suspension change in turn. The switcher and the overlay counter run wired together on a fake
 * clock, so the expected dwell times are exact.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createOverlayPresence, createPageSwitcher, resolveRouteView } from './page-views.ts';

test.each([
  ['/', { page: 'chat' }],
  ['/chat', undefined],
  ['/chat/c1', { page: 'chat', dialogPageId: 'c1' }],
  ['/skills/installed/a', { page: 'my_skills' }],
  ['/experts/', { page: 'experts' }],
  ['/experts/a?b', { page: 'expert_detail' }],
])('resolves the view of %s', (path, view) => {
  expect(resolveRouteView(path)).toEqual(view);
});

test('reports the topmost view, and nothing while suspended', () => {
  // Must come before `createPageSwitcher`, which takes `Date.now` as its default clock at the
  // moment it is called.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const events: string[] = [];
  const pages = createPageSwitcher({
    onEnter: ({ page }) => events.push(`+${page}`),
    onQuit: ({ page }, dwellMs) => events.push(`-${page} ${dwellMs}`),
  });
  const overlays = createOverlayPresence({ delayMs: 10, onChange: pages.setOverlay });
  pages.setRoutePage({ page: 'skills' });
  pages.setRoutePage({ page: 'skills' });
  overlays.enter('skill_detail');
  overlays.leave('skill_detail');
  overlays.enter('skill_detail');
  // Reopening at 0 ms cancelled the pending close, so nothing closes at 10 ms. The leave at 20 ms
  // takes effect at 30 ms, hence the dwell of 30.
  vi.advanceTimersByTime(20);
  overlays.leave('skill_detail');
  vi.advanceTimersByTime(10);
  pages.setSuspended(true);
  pages.setSuspended(true);
  pages.setRoutePage({ page: 'chat' });
  pages.setSuspended(false);
  expect(events.join()).toBe('+skills,-skills 0,+skill_detail,-skill_detail 30,+skills,-skills 0,+chat');
  expect(pages.activeView()).toEqual({ page: 'chat' });
});
