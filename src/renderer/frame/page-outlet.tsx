/*
 * Renders the routed page, but holds the previous one on screen when the path changes while page
 * tabs are unsaved. The dialog then either lets the new page in or navigates back to the held
 * path, replacing the history entry.
 */
import { useState } from 'react';
import { useLocation, useNavigate, useOutlet } from 'react-router-dom';
import { useShallow } from 'zustand/react/shallow';
import { isPageTab, PAGE_TAB_PREFIX } from '../dock/pane.ts';
import { UnsavedDialog } from '../dock/view/unsaved-dialog.tsx';
import { useUnsavedTabs } from '../store/unsaved-tabs.ts';
import { FormIdPrefix } from '../store/use-discard-question.tsx';

/** Shows the current route's page. One with unsaved tabs of its own stays until the user has decided about them. */
export function PageOutlet() {
  const current = { pathname: useLocation().pathname, outlet: useOutlet() };
  const navigate = useNavigate();
  const unsavedIds = useUnsavedTabs(useShallow((tabs) => Object.keys(tabs).filter(isPageTab)));
  const [shown, setShown] = useState(current);
  // Just the path is compared, so a new query or hash alone doesn't hold the page.
  const isLeaving = shown.pathname !== current.pathname;
  const isHeld = isLeaving && unsavedIds.length > 0;
  // Setting state while rendering makes React render again at once, without an effect.
  if (isLeaving && !isHeld) setShown(current);
  return (
    <>
      <FormIdPrefix value={PAGE_TAB_PREFIX}>{isHeld ? shown.outlet : current.outlet}</FormIdPrefix>
      {isHeld && (
        <UnsavedDialog
          tabIds={unsavedIds}
          onProceed={() => setShown(current)}
          onCancel={() => void navigate(shown.pathname, { replace: true })}
        />
      )}
    </>
  );
}
