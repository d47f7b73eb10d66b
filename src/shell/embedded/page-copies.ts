const COPY_EVENT = 'pelvodevu-copy';

/** Runs in the page's own world, and tells the helper when a script of the page has copied something. */
export const REPORTED_COPIES = `if (globalThis.Clipboard) for (const name of ['write', 'writeText']) {
  Clipboard.prototype[name] = new Proxy(Clipboard.prototype[name], {
    apply(write, clipboard, args) {
      const written = Reflect.apply(write, clipboard, args);
      written.then(() => dispatchEvent(new Event('${COPY_EVENT}')), () => undefined);
      return written;
    },
  });
}`;

/**
 * Part of the helper, and uses its `emit`. A headless browser has a clipboard of its own, so the window has to copy what
 * is copied in a page. A page may only do so after a click or key press, as in any browser.
 */
export const PAGE_COPIES = `
  const reportCopy = () => {
    if (navigator.userActivation.isActive) emit({ type: 'copy' });
  };
  addEventListener('${COPY_EVENT}', reportCopy);
  // The browser copies after these events.
  for (const type of ['copy', 'cut']) addEventListener(type, () => setTimeout(reportCopy), true);
`;
