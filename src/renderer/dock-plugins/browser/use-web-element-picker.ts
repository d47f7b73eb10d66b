/*
 * Runs a script in the page that waits for the user to pick an element, and announces the picked
 * element as an event on the window. `start` works as a switch: it begins a pick or cancels the
 * one that is running. The `running` ref tells whether a result still counts, while the `picking`
 * state serves the display and the Escape listener.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { CANCEL_PICKER_SCRIPT, buildWebElementPickerScript, isPickerResult } from '#shared/browser/picker';
import { WEB_ELEMENT_ADD_EVENT, isWebElementContextPayload } from '#shared/chat/elements';
import { errorMessage } from '#shared/lib/errors';
import { zarn } from '../../bridge/zarn.ts';
import type { PageLink } from '../../embedded/page-link.ts';

interface PickerOptions {
  tabId: string;
  /**
   * May return undefined, and `start` then does nothing.
   */
  getWebview(): PageLink | undefined;
  onError(message: string): void;
}

export type WebElementPicker = ReturnType<typeof useWebElementPicker>;

/** Lets the user click an element of the page, and hands it to the composer. */
export function useWebElementPicker({ tabId, getWebview, onError }: PickerOptions) {
  const [picking, setPicking] = useState(false);
  /** The result of any other pick is dropped. */
  const running = useRef<{ page: PageLink }>(undefined);

  const cancel = useCallback(() => {
    // Clearing the ref below makes `pick` drop the result that this script may still bring about.
    running.current?.page.evaluate(CANCEL_PICKER_SCRIPT).catch(() => undefined);
    running.current = undefined;
    setPicking(false);
  }, []);

  async function pick(page: PageLink): Promise<void> {
    // A new object for each pick, so that two picks on the same page can be told apart by
    // identity.
    const own = (running.current = { page });
    setPicking(true);
    // `allSettled` turns a rejection into a value. The check below then covers success and failure
    // alike, and a cancelled pick reports no error.
    const [outcome] = await Promise.allSettled([page.evaluate(buildWebElementPickerScript())]);
    if (running.current !== own) return;
    running.current = undefined;
    setPicking(false);
    if (outcome.status === 'rejected') {
      const line = `[web-element-picker] 注入失败(tabId=${tabId}): ${errorMessage(outcome.reason)}`;
      zarn.log.write('error', line).catch(() => undefined);
      return onError('元素选取失败，请刷新页面后重试');
    }
    // A pick that ended without a selection is no error and ends silently.
    if (!isPickerResult(outcome.value) || outcome.value.status !== 'selected') return;
    // The page can forge the record: it must neither name another tab nor pass for an editor's element.
    const { surfaceKind: _, ...element } = outcome.value.element;
    const detail = { ...element, tabId };
    if (isWebElementContextPayload(detail)) window.dispatchEvent(new CustomEvent(WEB_ELEMENT_ADD_EVENT, { detail }));
  }

  function start(): void {
    const page = getWebview();
    if (running.current) cancel();
    else if (page) void pick(page);
  }

  useEffect(() => {
    if (!picking) return;
    const cancelOnEscape = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.stopImmediatePropagation();
      cancel();
    };
    // Listens in the capture phase, so that Escape ends the pick before it can reach, say, a
    // dialog's handler.
    window.addEventListener('keydown', cancelOnEscape, true);
    return () => window.removeEventListener('keydown', cancelOnEscape, true);
  }, [picking, cancel]);
  // When the pane goes away, the script in the page must end too.
  useEffect(() => cancel, [cancel]);

  return { picking, start, cancel };
}
