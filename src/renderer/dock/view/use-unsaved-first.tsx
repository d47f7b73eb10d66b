import { useState } from 'react';
import { useUnsavedTabs } from '../../store/unsaved-tabs.ts';
import { UnsavedDialog } from './unsaved-dialog.tsx';

/** Asks about unsaved changes before an action that ends the page or the user's session. */
export function useUnsavedFirst() {
  const [held, setHeld] = useState<{ tabIds: string[]; action(): void }>();

  function askUnsaved(action: () => void): void {
    const tabIds = Object.keys(useUnsavedTabs.getState());
    if (tabIds.length > 0) setHeld({ tabIds, action });
    else action();
  }

  function proceed(): void {
    setHeld(undefined);
    held?.action();
  }

  const unsavedModal = held && (
    <UnsavedDialog tabIds={held.tabIds} onProceed={proceed} onCancel={() => setHeld(undefined)} />
  );
  return { askUnsaved, unsavedModal };
}
