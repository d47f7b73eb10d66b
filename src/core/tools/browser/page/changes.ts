// This function runs in web pages, so it may use only its arguments and its own body.
import type { Sight } from './sight.ts';

/**
 * Returns the lines of the page if it has changed since the last call, because reading a large page takes long. With
 * `isStart`, changes count from now on.
 */
export function readChanges(isStart: boolean, sight: Sight): string[] | null {
  const page = window as Window & { __zarnChange?: { hasHappened: boolean } };
  if (!isStart && page.__zarnChange?.hasHappened === false) return null;
  const change: { hasHappened: boolean } = { hasHappened: false };
  page.__zarnChange = change;
  const observer = new MutationObserver(() => {
    change.hasHappened = true;
    observer.disconnect();
  });
  const observe = (root: Document) => {
    observer.observe(root, { subtree: true, childList: true, characterData: true, attributes: true });
    for (const frame of root.querySelectorAll('iframe, frame')) {
      const inner = sight.documentIn(frame);
      if (inner) observe(inner);
    }
  };
  observe(document);
  return isStart ? null : sight.lines();
}
