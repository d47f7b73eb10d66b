const COPY_EVENT = 'pelvodevu-copy';

/** Runs in the page's own world, and tells the helper what the page itself has copied. */
export const REPORTED_COPIES = `if (globalThis.Clipboard) {
  const texts = {
    writeText: (text) => text,
    write: async ([item]) => (await item.getType('text/plain')).text(),
  };
  for (const [name, textOf] of Object.entries(texts)) {
    Clipboard.prototype[name] = new Proxy(Clipboard.prototype[name], {
      apply(write, clipboard, args) {
        const written = Reflect.apply(write, clipboard, args);
        const report = (text) => dispatchEvent(new CustomEvent('${COPY_EVENT}', { detail: String(text) }));
        written.then(() => textOf(...args)).then(report).catch(() => undefined);
        return written;
      },
    });
  }
}`;

/**
 * Part of the helper, and uses its `emit`. A headless browser has a clipboard of its own, so the window has to copy what
 * a page's button copies. A page may only do so after a click or key press, as in any browser.
 */
export const PAGE_COPIES = `
  const reportCopy = (text) => {
    if (text && navigator.userActivation.isActive) emit({ type: 'copied', text, byPage: true });
  };
  addEventListener('${COPY_EVENT}', ({ detail }) => typeof detail === 'string' && reportCopy(detail));
  for (const type of ['copy', 'cut']) addEventListener(type, (event) => {
    const field = document.activeElement;
    const selected = typeof field?.selectionStart === 'number'
      ? field.value.slice(field.selectionStart, field.selectionEnd) : String(getSelection());
    reportCopy(event.defaultPrevented ? event.clipboardData.getData('text/plain') : selected);
  });
`;
