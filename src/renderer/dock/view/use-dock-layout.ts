import { type KeyboardEvent, type PointerEvent, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { pageZoom } from '../../ui/page-zoom.ts';
import { useDockStore } from '../index.ts';

export const MIN_DOCK_WIDTH_PX = 320;
const MAX_DOCK_WIDTH_PX = 2920;
const MIN_CHAT_WIDTH_PX = 560;
const PREVIEW_RATIO = 0.5;
const KEY_STEPS: Record<string, number> = { ArrowLeft: 24, ArrowRight: -24 };

/** `available` is the width that the chat and the dock share. */
function clampDockWidth(width: number, available: number): number {
  return Math.round(Math.max(MIN_DOCK_WIDTH_PX, Math.min(width, MAX_DOCK_WIDTH_PX, available - MIN_CHAT_WIDTH_PX)));
}

/**
 * The dock's width, which is a share of the space beside the sidebar and so follows the window. Each conversation
 * remembers its own. `root` goes on the element that follows the main panel.
 */
export function useDockLayout(conversationId: string | undefined) {
  const root = useRef<HTMLElement>(null);
  const [available, setAvailable] = useState(0);
  const [ratio, setRatio] = useState(PREVIEW_RATIO);
  const [isResizing, setResizing] = useState(false);
  const width = clampDockWidth(ratio * available, available);
  const drag = useRef({ x: 0, width });
  const shownId = useRef(conversationId);

  const setWidth = (wanted: number) => available > 0 && setRatio(clampDockWidth(wanted, available) / available);

  useLayoutEffect(() => {
    const dock = root.current!;
    const main = dock.previousElementSibling!;
    const measure = () => {
      const room = Math.round((dock.getBoundingClientRect().right - main.getBoundingClientRect().left) / pageZoom());
      setAvailable(room);
      return room;
    };
    const observer = new ResizeObserver(measure);
    observer.observe(main);
    const room = measure();
    // A window that opens again from the tray starts with the width that the user had chosen.
    const { byConversation, previewOpenSeq } = useDockStore.getState();
    const kept = previewOpenSeq === 0 && byConversation[shownId.current ?? '']?.dockWidth;
    if (kept && room > 0) setRatio(kept / room);
    // Otherwise the user would type behind the dock, for example after a comment on an element.
    const uncover = () => useDockStore.getState().setFullscreen(false);
    main.addEventListener('focusin', uncover);
    return () => {
      observer.disconnect();
      main.removeEventListener('focusin', uncover);
    };
  }, []);

  useLayoutEffect(
    () =>
      useDockStore.subscribe((state, before) => {
        if (state.previewOpenSeq !== before.previewOpenSeq || state.agentOpenSeq !== before.agentOpenSeq) {
          setRatio(PREVIEW_RATIO);
        }
      }),
    [],
  );

  const switchTo = useEffectEvent((nextId: string | undefined) => {
    const { byConversation, collapsed, saveDockLayout, setCollapsed, setFullscreen } = useDockStore.getState();
    const leftId = shownId.current;
    if (leftId === nextId) return;
    shownId.current = nextId;
    // A deleted conversation has no state, and must not get one back.
    if (leftId && byConversation[leftId]) saveDockLayout(leftId, { width, collapsed });
    const { dockWidth = 0, dockCollapsed = true } = byConversation[nextId ?? ''] ?? {};
    if (dockWidth >= MIN_DOCK_WIDTH_PX) setWidth(dockWidth);
    setCollapsed(dockCollapsed);
    setFullscreen(false);
  });
  useLayoutEffect(() => {
    // oxlint-disable-next-line react/set-state-in-effect -- The remembered width is in the store, and must apply before the paint.
    switchTo(conversationId);
    if (conversationId) useDockStore.getState().ensureConversationDock(conversationId);
  }, [conversationId]);

  // The browser sends at most one pointer move per frame.
  const handle = {
    onPointerDown(event: PointerEvent) {
      event.preventDefault();
      event.currentTarget.setPointerCapture(event.pointerId);
      drag.current = { x: event.clientX, width };
      setResizing(true);
    },
    onPointerMove(event: PointerEvent) {
      if (!event.currentTarget.hasPointerCapture(event.pointerId)) return;
      setWidth(drag.current.width + (drag.current.x - event.clientX) / pageZoom());
    },
    onLostPointerCapture() {
      setResizing(false);
      if (conversationId) useDockStore.getState().saveDockLayout(conversationId, { width });
    },
    onKeyDown({ key }: KeyboardEvent) {
      if (KEY_STEPS[key]) setWidth(width + KEY_STEPS[key]);
    },
  };

  return { root, width, fullscreenWidth: available, isResizing, handle };
}
