import { openInBrowser } from '../store/open-in-browser.ts';

const RIGHT_BUTTON = 2;

export function isSafeExternalHref(href: string): boolean {
  return /^(?:https?|mailto|tel):/i.test(href.trim());
}

/** Keeps a click on a link of a rendered document from navigating the window or running script. */
export function handlePreviewLinkClick(
  event: Pick<MouseEvent, 'button' | 'target' | 'preventDefault' | 'stopPropagation'>,
  root: Element,
): void {
  // It opens a menu.
  if (event.button === RIGHT_BUTTON) return;
  const anchor = event.target instanceof Element && event.target.closest('a[href]');
  if (!anchor || !root.contains(anchor)) return;
  event.preventDefault();
  event.stopPropagation();
  const href = anchor.getAttribute('href')!.trim();
  if (isSafeExternalHref(href)) openInBrowser(href);
  else if (/^#./.test(href)) {
    root.querySelector(`#${CSS.escape(href.slice(1))}`)?.scrollIntoView({ behavior: 'smooth', block: 'start' });
  }
}
