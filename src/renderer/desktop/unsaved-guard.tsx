import { type ReactNode, useEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import { zarn } from '../bridge/zarn.ts';
import { useUnsavedTabs } from '../dock/unsaved-tabs.ts';
import { UnsavedDialog } from '../dock/view/unsaved-dialog.tsx';

/** How long the window may take to close before it is guarded again. */
const CLOSING_MS = 2000;

/** Asks before unsaved changes go with the window. Closing to the tray ends the page too. Other guards ask afterwards. */
export function UnsavedGuard({ children }: { children(mayAsk: boolean): ReactNode }) {
  const hasUnsaved = useUnsavedTabs((tabs) => Object.keys(tabs).length > 0);
  const [request, setRequest] = useState<'close' | 'quit'>();
  const [isClosing, setClosing] = useState(false);

  useEffect(() => {
    if (isClosing) {
      const timer = setTimeout(() => setClosing(false), CLOSING_MS);
      return () => clearTimeout(timer);
    }
    if (!hasUnsaved) return;
    const report = (isHeld: boolean) => void zarn.window.setUnsavedChanges(isHeld).catch(() => undefined);
    const stops = [
      zarn.window.onCloseRequested(() => setRequest('close')),
      zarn.window.onQuitRequested(() => setRequest('quit')),
    ];
    report(true);
    addEventListener('beforeunload', refuse);
    return () => {
      report(false);
      removeEventListener('beforeunload', refuse);
      for (const stop of stops) stop();
    };
  }, [hasUnsaved, isClosing]);

  function proceed(): void {
    // The listener must be gone before the browser asks the page again.
    flushSync(() => {
      setClosing(true);
      setRequest(undefined);
    });
    (request === 'quit' ? zarn.app.quit() : zarn.window.close()).catch(() => undefined);
  }

  const tabIds = Object.keys(useUnsavedTabs.getState());
  return (
    <>
      {request && <UnsavedDialog tabIds={tabIds} onProceed={proceed} onCancel={() => setRequest(undefined)} />}
      {children(!hasUnsaved || isClosing)}
    </>
  );
}

function refuse(event: Event): void {
  event.preventDefault();
}
