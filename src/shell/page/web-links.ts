import { PAGE_ORIGIN } from '../page-origin.ts';

const RIGHT_BUTTON = 2;

/** Opens clicked web links in the system browser. Otherwise a link with a target would briefly open a window. */
export function openWebLinksOutside(open: (url: string) => void): void {
  const follow = (event: MouseEvent) => {
    if (event.defaultPrevented || event.button === RIGHT_BUTTON || !(event.target instanceof Element)) return;
    const link = event.target.closest('a[href]');
    if (!(link instanceof HTMLAnchorElement)) return;
    const isOwn = link.origin === PAGE_ORIGIN;
    // These clicks would open one of our own pages in a second window.
    if (!isOwn || event.type === 'auxclick' || event.ctrlKey || event.shiftKey) event.preventDefault();
    if (!isOwn) open(link.href);
  };
  addEventListener('click', follow);
  addEventListener('auxclick', follow);
}
