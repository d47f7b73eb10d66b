import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { DockElementContextPayload } from '#shared/chat/elements';
import { registerElementPayload } from '../../dock/index.ts';
import {
  dispatchDockElementAdd,
  type DomElementPickOptions,
  startDomElementPick,
} from '../../previews/pick/dom-element-pick.ts';
import { EDITOR_ELEMENT_PICK_ENABLED } from '../../previews/pick/pick-buttons.tsx';
import type { DockSurfaceKind } from '../../previews/pick/surfaces.ts';

export interface EditorPickContext {
  tabId: string;
  docVersion: number;
  source?: string;
  onEnd(): void;
}

export interface EditorPickTargets extends Partial<Omit<DomElementPickOptions, 'onEnd'>> {
  /** Returns true if the pane takes the pick over, for example to ask for a comment. */
  onPickBeforeCommit?(payload: DockElementContextPayload, target: Element): boolean;
}

interface EditorElementPickOptions {
  surfaceKind: DockSurfaceKind;
  tabId: string;
  path?: string;
  /** Changes whenever other content is loaded. */
  versionToken: string | number | undefined;
  active: boolean;
  /** Must be positioned, since the highlight is placed in it. */
  getContainer(): HTMLElement | null;
  buildOptions(context: EditorPickContext): EditorPickTargets;
  enabled?: boolean;
}

/** Keeps an editor pane's document version and runs its pick mode. */
export function useEditorElementPick(options: EditorElementPickOptions) {
  const { surfaceKind, tabId, path, versionToken, active, enabled = EDITOR_ELEMENT_PICK_ENABLED } = options;
  const { docVersion, getDocVersion } = useDocVersion(`${path ?? ''}|${versionToken}`);
  const [picking, setPicking] = useState(false);
  const cancel = useRef<() => void>(undefined);

  const stop = useCallback(() => {
    cancel.current?.();
    cancel.current = undefined;
    setPicking(false);
  }, []);

  useEffect(() => stop, [stop, path]);
  useEffect(() => (active ? stop : undefined), [stop, active]);

  function start(): void {
    if (!enabled || !tabId || cancel.current) return;
    const { onPick, onPickBeforeCommit, ...targets } = options.buildOptions({
      tabId,
      docVersion: getDocVersion(),
      ...(path ? { source: path } : {}),
      onEnd: stop,
    });
    cancel.current = startDomElementPick({
      surfaceKind,
      tabId,
      getContainer: options.getContainer,
      getSource: () => path,
      getDocVersion,
      ...targets,
      onEnd: stop,
      onPick(payload, target) {
        onPick?.(payload, target);
        if (onPickBeforeCommit?.(payload, target)) return;
        registerElementPayload(tabId, payload);
        dispatchDockElementAdd(payload);
      },
    });
    setPicking(true);
  }

  return { picking, docVersion, getDocVersion, start, stop };
}

/** Starts at 1 and grows with each change of `key`. */
function useDocVersion(key: string) {
  const [known, setKnown] = useState({ key, version: 1 });
  if (known.key !== key) setKnown({ key, version: known.version + 1 });
  const live = useRef(1);
  useLayoutEffect(() => {
    live.current = known.version;
  }, [known]);
  return { docVersion: known.version, getDocVersion: useCallback(() => live.current, []) };
}
