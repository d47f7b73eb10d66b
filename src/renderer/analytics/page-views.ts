/*
 * Turns route paths into page views, and reports entering and quitting them with the time spent.
 * Route, overlays and suspension are separate inputs of the switcher: each setter stores its input
 * and calls `sync`, which works out the top view and compares it with the active one. The overlay
 * counter sits in front. Its `onChange` has the signature of `setOverlay`, so an overlay that
 * closes and reopens within the delay causes no events.
 */
import { ORVASH_PAGE, type PageId } from './vocabulary.ts';

const OVERLAY_CLOSE_DEBOUNCE_MS = 300;

export interface PageView {
  page: PageId;
  /** The conversation id of a chat view. */
  dialogPageId?: string;
}

/** The first match wins. */
const ROUTES: [RegExp, PageId][] = [
  [/^\/(?:$|chat\/)/, ORVASH_PAGE.chat],
  [/^\/skills\/installed/, ORVASH_PAGE.mySkills],
  [/^\/skills/, ORVASH_PAGE.skills],
  [/^\/experts\/installed/, ORVASH_PAGE.myExperts],
  [/^\/experts\/[^/?#]/, ORVASH_PAGE.expertDetail],
  [/^\/experts/, ORVASH_PAGE.experts],
  [/^\/automation/, ORVASH_PAGE.automation],
  [/^\/connectors/, ORVASH_PAGE.connectors],
  [/^\/files/, ORVASH_PAGE.filePreview],
];

export function resolveRouteView(path: string): PageView | undefined {
  const page = ROUTES.find(([pattern]) => pattern.test(path))?.[1];
  // Finds nothing in `/chat/`, which therefore gives a chat view without a `dialogPageId`;
  // `/chat/c1?x=1` gives `c1`.
  const dialogPageId = /^\/chat\/([^/?#]+)/.exec(path)?.[1];
  return page && { page, ...(dialogPageId && { dialogPageId }) };
}

interface PageHandlers {
  onEnter(view: PageView, enteredAt: number): void;
  onQuit(view: PageView, dwellMs: number): void;
}

/**
 * Includes the conversation id, so moving from `chat:c1` to `chat:c2` counts as a quit and an
 * enter.
 */
const pageViewKey = (view: PageView | undefined) => view && `${view.page}:${view.dialogPageId ?? ''}`;

/** Reports when the topmost view changes. An overlay covers the route's view. */
export function createPageSwitcher({ onEnter, onQuit }: PageHandlers, now = Date.now) {
  let active: PageView | undefined;
  let enteredAt = 0;
  let route: PageView | undefined;
  let isSuspended = false;
  const overlays = new Set<PageId>();

  function sync(): void {
    // A set keeps insertion order, so the overlay opened last is on top, and closing it uncovers
    // the one before.
    const overlay = [...overlays].at(-1);
    const top = isSuspended ? undefined : overlay ? { page: overlay } : route;
    // Compares keys because a caller may pass a new object for the same view, whose dwell time
    // must then run on.
    if (pageViewKey(top) === pageViewKey(active)) return;
    // The wall clock can be set back, which would make the dwell time negative.
    if (active) onQuit(active, Math.max(0, now() - enteredAt));
    active = top;
    enteredAt = now();
    if (top) onEnter(top, enteredAt);
  }

  return {
    setRoutePage(view: PageView | undefined): void {
      route = view;
      sync();
    },
    setOverlay(page: PageId, isOpen: boolean): void {
      if (isOpen) overlays.add(page);
      else overlays.delete(page);
      sync();
    },
    setSuspended(suspended: boolean): void {
      isSuspended = suspended;
      sync();
    },
    activeView: () => active,
  };
}

interface OverlayPresenceOptions {
  delayMs?: number;
  onChange(page: PageId, isOpen: boolean): void;
}

/** Counts the open overlays of each page. One that reopens within the delay is not reported as closed. */
export function createOverlayPresence({ delayMs = OVERLAY_CLOSE_DEBOUNCE_MS, onChange }: OverlayPresenceOptions) {
  // A count of 0 marks an overlay that waits for its `closing` timer and has not been reported as
  // closed yet.
  const open = new Map<PageId, { count: number; closing?: ReturnType<typeof setTimeout> }>();

  function close(page: PageId): void {
    open.delete(page);
    onChange(page, false);
  }

  return {
    enter(page: PageId): void {
      const known = open.get(page);
      clearTimeout(known?.closing);
      open.set(page, { count: (known?.count ?? 0) + 1 });
      if (!known) onChange(page, true);
    },
    leave(page: PageId): void {
      const known = open.get(page);
      // Ignores a leave without an enter, and one while the close is pending, which would start a
      // second timer. With two overlays of a page open, the first leave just lowers the count to
      // 1.
      if (!known || known.count === 0 || --known.count > 0) return;
      if (delayMs <= 0) close(page);
      else known.closing = setTimeout(() => close(page), delayMs);
    },
  };
}
