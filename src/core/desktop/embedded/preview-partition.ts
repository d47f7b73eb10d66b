import type { EmbeddedPartition, WindowOpenDecision } from '#shell';

/** Keeps links and forms in the page. A new window that is redirected afterwards would lose its posted fields. */
const PREVIEW_LINK_SHIM_SOURCE = `{
  const opensWindow = (element) => {
    const name = element.getAttribute('target') ?? document.querySelector('base[target]')?.target ?? '';
    return !['', '_self', '_top', '_parent'].includes(name.toLowerCase()) && !(name in frames);
  };
  // The page's own handlers come first. An application would replace what it shows for a link to the same window.
  const follow = (event) => {
    const link = event.composedPath().find((node) => node.matches?.('a[href], area[href]'));
    if (!link || event.button > 1 || event.defaultPrevented) return;
    // Such a file is opened like a window's, which asks before it replaces what the user has written.
    if (opensWindow(link) && link.protocol !== 'blob:') {
      const target = link.getAttribute('target') ?? '';
      link.setAttribute('target', '_self');
      setTimeout(() => link.setAttribute('target', target));
    }
    if ((event.button === 1 || event.ctrlKey || event.shiftKey) && /^(https?|file):/.test(link.href)) {
      event.preventDefault();
      Object.assign(document.createElement('a'), { href: link.href }).click();
    }
  };
  addEventListener('click', follow);
  addEventListener('auxclick', follow);
  addEventListener('submit', ({ target }) => opensWindow(target) && target.setAttribute('target', '_self'), true);
}`;

const isBlank = (url: string) => url === '' || url === 'about:blank';

/** Only a local page may open a local file: the load is ours, so the browser's own check doesn't apply to it. */
export function resolvePreviewWindowOpenRequest(url: string, openerUrl: string): WindowOpenDecision {
  if (isBlank(url)) return { kind: 'follow-popup' };
  const isLocal = [url, openerUrl].every((each) => /^file:/i.test(each));
  return isLocal || /^(?:https?|blob):/i.test(url) ? { kind: 'navigate', url } : { kind: 'deny' };
}

/** A partition of the in-app browser. Its pages can go anywhere, and get no way to message the application. */
export function createPreviewPartition(name: string): EmbeddedPartition {
  return {
    name,
    allows: (url) => isBlank(url) || /^(?:https?|file):/i.test(url),
    browsing: { resolveWindowOpen: resolvePreviewWindowOpenRequest, domReadyScript: PREVIEW_LINK_SHIM_SOURCE },
  };
}
