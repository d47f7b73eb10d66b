import { DOCK_ELEMENT_ADD_EVENT, type DockElementContextPayload } from '#shared/chat/elements';
import { pageZoom } from '../../ui/page-zoom.ts';
import { domRefPath, textLabel } from './labels.ts';
import type { DockSurfaceKind } from './surfaces.ts';
import styles from './pick.module.css';

/** In CSS pixels from the container's top left corner. */
export interface PickRect {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** A pane either resolves a pointer position itself, or names the elements that can be picked. */
export interface PickTargets {
  resolveAt?(event: MouseEvent): DockElementContextPayload | undefined;
  hoverRect?(event: MouseEvent): PickRect | undefined;
  targetSelector?: string;
  buildFields?(element: Element): DockElementContextPayload['fields'];
  buildLabel?(element: Element): string;
}

export interface DomElementPickOptions extends PickTargets {
  surfaceKind: DockSurfaceKind;
  tabId: string;
  /** Must be positioned, since the highlight is placed in it. */
  getContainer(): HTMLElement | null;
  getSource(): string | undefined;
  getDocVersion(): number;
  onPick(payload: DockElementContextPayload, target: Element): void;
  /** Called after a pick or on Escape, but not when the caller cancels. */
  onEnd(): void;
}

/** Highlights the element under the pointer until one is clicked. Returns a function that cancels the pick. */
export function startDomElementPick(options: DomElementPickOptions): () => void {
  const container = options.getContainer();
  if (!container) return () => undefined;
  const ended = new AbortController();
  const listening = { capture: true, signal: ended.signal };
  const highlight = container.appendChild(document.createElement('div'));
  highlight.className = styles.highlight!;

  // The composed path reaches into the shadow root of a rendered document.
  const targetOf = (event: Event) => event.composedPath()[0] as Element;
  const matchOf = (event: Event) =>
    (options.targetSelector && targetOf(event).closest(options.targetSelector)) || undefined;

  function cancel(): void {
    ended.abort();
    highlight.remove();
  }

  function end(): void {
    cancel();
    options.onEnd();
  }

  const hover = (event: MouseEvent): void => {
    const element = matchOf(event);
    const rect = options.hoverRect?.(event) ?? (element && rectWithin(element, container));
    highlight.style.cssText = rect
      ? `left: ${rect.x}px; top: ${rect.y}px; width: ${rect.w}px; height: ${rect.h}px`
      : '';
  };

  const pick = (event: MouseEvent): void => {
    const element = matchOf(event);
    const payload = options.resolveAt?.(event) ?? (element && describeElement(element, container, options));
    if (!payload) return;
    event.preventDefault();
    event.stopPropagation();
    options.onPick(payload, element ?? targetOf(event));
    end();
  };

  container.addEventListener('pointermove', hover, listening);
  container.addEventListener('click', pick, listening);
  window.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape') return;
      event.stopPropagation();
      end();
    },
    listening,
  );
  return cancel;
}

function describeElement(element: Element, root: Element, options: DomElementPickOptions): DockElementContextPayload {
  const { surfaceKind, tabId, buildLabel = textLabel } = options;
  const docVersion = options.getDocVersion();
  return {
    surfaceKind,
    tabId,
    ref: `docv${docVersion}:${domRefPath(element, root)}`,
    capturedAt: Date.now(),
    source: options.getSource(),
    label: buildLabel(element),
    docVersion,
    fields: options.buildFields?.(element),
  };
}

export function rectWithin(element: Element, container: Element): PickRect {
  const { left, top, width, height } = element.getBoundingClientRect();
  const origin = container.getBoundingClientRect();
  const zoom = pageZoom();
  return { x: (left - origin.left) / zoom, y: (top - origin.top) / zoom, w: width / zoom, h: height / zoom };
}

/** Attaches the element to the next turn. The open composer listens for this. */
export function dispatchDockElementAdd(payload: DockElementContextPayload): void {
  window.dispatchEvent(new CustomEvent(DOCK_ELEMENT_ADD_EVENT, { detail: payload }));
}
