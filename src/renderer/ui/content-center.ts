import { useLayoutEffect } from 'react';

let users = 0;
let stopTracking: (() => void) | undefined;

/**
 * Keeps `--content-center-x` and `--window-center-x` current while the view is mounted. Both are in screen pixels, so
 * a style sheet divides them by `--root-font-scale`.
 */
export function useContentCenterX(): void {
  useLayoutEffect(() => {
    syncContentCenterX();
    if (users++ === 0) stopTracking = startAnchorTracking();
    return () => {
      if (--users === 0) stopTracking?.();
    };
  }, []);
}

function syncContentCenterX(): void {
  const panel = document.querySelector('.app-main-panel');
  const box = panel?.getBoundingClientRect();
  const dock = panel?.querySelector('.my-files-dock:not(.is-fullscreen)')?.getBoundingClientRect();
  const right = dock?.width ? dock.left : box?.right;
  const center = box?.width ? `${Math.round((box.left + right!) / 2)}px` : '50%';
  const { style } = document.documentElement;
  style.setProperty('--content-center-x', center);
  style.setProperty('--window-center-x', `${Math.round(window.innerWidth / 2)}px`);
}

function startAnchorTracking(): () => void {
  let frame = 0;
  let dock: Element | null = null;
  const schedule = () => {
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      syncContentCenterX();
      watchDock();
    });
  };
  const sizes = new ResizeObserver(schedule);
  const children = new MutationObserver(schedule);
  const dockClass = new MutationObserver(schedule);

  function watchDock(): void {
    const current = document.querySelector('.my-files-dock');
    if (current === dock) return;
    if (dock) sizes.unobserve(dock);
    dockClass.disconnect();
    dock = current;
    if (!dock) return;
    sizes.observe(dock);
    dockClass.observe(dock, { attributeFilter: ['class'] });
  }

  for (const element of document.querySelectorAll('.app-main-panel, #app-shell-body')) sizes.observe(element);
  const body = document.getElementById('app-shell-body');
  if (body) children.observe(body, { childList: true, subtree: true });
  window.addEventListener('resize', schedule);
  watchDock();
  return () => {
    window.removeEventListener('resize', schedule);
    for (const observer of [sizes, children, dockClass]) observer.disconnect();
    cancelAnimationFrame(frame);
  };
}
