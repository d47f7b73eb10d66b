/*
 * Runs the pick mode of a document pane. Switching `picking` on makes an effect start a pick
 * session with the targets of the surface, and the end of the session switches it off again. A
 * picked payload is registered for the tab before it is dispatched.
 */
import { useEffect, useRef, useState } from 'react';
import { registerElementPayload } from '../../dock/index.ts';
import { dispatchDockElementAdd, startDomElementPick } from './dom-element-pick.ts';
import { CELL_PICK_TARGETS, createPdfPickHandlers, DOCX_PICK_TARGETS } from './pick-targets.ts';

export type PickSurface = 'pdf' | 'docx' | 'xlsx';

interface ElementPickOptions {
  surface: PickSurface;
  tabId: string;
  path?: string;
  reloadToken: number;
  active: boolean;
}

/** The pick mode of a document pane. Attach `containerRef` to the element that holds the viewer. */
export function useElementPick({ surface, tabId, path, reloadToken, active }: ElementPickOptions) {
  const containerRef = useRef<HTMLDivElement>(null);
  const docVersion = useRef(1);
  const [picking, setPicking] = useState(false);

  useEffect(() => {
    // Counted in a ref, so a reload neither renders again nor restarts a running session. The
    // getter below reads the number at the time of the pick.
    docVersion.current += 1;
  }, [path, reloadToken]);

  // Only the cleanup matters: it ends picking when the path or `active` changes.
  useEffect(() => () => setPicking(false), [path, active]);

  useEffect(() => {
    if (!picking) return;
    const context = { tabId, path, getDocVersion: () => docVersion.current, getContainer: () => containerRef.current };
    const targets = { pdf: createPdfPickHandlers(context), docx: DOCX_PICK_TARGETS, xlsx: CELL_PICK_TARGETS };
    return startDomElementPick({
      ...context,
      ...targets[surface],
      surfaceKind: surface,
      getSource: () => path,
      onPick(payload) {
        registerElementPayload(tabId, payload);
        dispatchDockElementAdd(payload);
      },
      onEnd: () => setPicking(false),
    });
  }, [picking, surface, tabId, path]);

  // Without a tab, this can only switch picking off.
  return { containerRef, picking, toggle: () => setPicking(!picking && !!tabId) };
}
