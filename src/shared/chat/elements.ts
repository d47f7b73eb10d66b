/** Elements that the user picked in the in-app browser or in a dock pane and attached to a turn. */

export interface WebElementContextPayload {
  tabId: string;
  pageUrl: string;
  pageTitle: string;
  frameUrl?: string;
  tagName: string;
  role?: string;
  accessibleName?: string;
  /** Leads the agent's commands to this very element as long as the page has it, wherever it moves. */
  ref?: string;
  selector: string;
  xpath: string;
  attributes?: Record<string, string>;
  /** Viewport pixels at the time of picking. */
  rect: { x: number; y: number; width: number; height: number };
  text?: string;
  nearbyText?: string;
  htmlExcerpt?: string;
  capturedAt: number;
}

export const DOCK_SURFACE_KINDS = ['docx', 'markdown', 'xlsx', 'pptx', 'pdf', 'code'] as const;

export interface DockElementContextPayload {
  surfaceKind: (typeof DOCK_SURFACE_KINDS)[number];
  tabId: string;
  ref: string;
  capturedAt: number;
  source?: string;
  label?: string;
  comment?: string;
  text?: string;
  editable?: true;
  docVersion?: number;
  fields?: Record<string, string | number | boolean>;
}

/** The window event with which a dock pane hands a picked element to the composer. */
export const DOCK_ELEMENT_ADD_EVENT = 'zarn:dock-element-add';

/** The same for an element picked in the in-app browser. */
export const WEB_ELEMENT_ADD_EVENT = 'zarn:web-element-add';

export type ElementPayload = WebElementContextPayload | DockElementContextPayload;

/** The position of an element chip in the user's text, in UTF-16 code units. */
export interface WebElementAnchor {
  key: string;
  offset: number;
}

const isFilled = (value: unknown) => typeof value === 'string' && value !== '';

export function isWebElementContextPayload(value: unknown): value is WebElementContextPayload {
  const { tabId, pageUrl, pageTitle, tagName, selector, xpath, rect, capturedAt } = (value ??
    {}) as Partial<WebElementContextPayload>;
  return (
    [tabId, tagName, selector].every(isFilled) &&
    [pageUrl, pageTitle, xpath].every((text) => typeof text === 'string') &&
    [rect?.x, rect?.y, rect?.width, rect?.height, capturedAt].every(Number.isFinite)
  );
}

export function isDockElementContextPayload(value: unknown): value is DockElementContextPayload {
  const { surfaceKind, tabId, ref, capturedAt } = (value ?? {}) as Partial<DockElementContextPayload>;
  return (
    DOCK_SURFACE_KINDS.some((kind) => kind === surfaceKind) &&
    [tabId, ref].every(isFilled) &&
    Number.isFinite(capturedAt)
  );
}

export function isDockElement(element: ElementPayload): element is DockElementContextPayload {
  return 'surfaceKind' in element;
}

export function isWebElementAnchor(value: unknown): value is WebElementAnchor {
  const anchor = value as Partial<WebElementAnchor> | null;
  return typeof anchor?.key === 'string' && Number.isFinite(anchor.offset);
}

export function webElementContextKey({ tabId, pageUrl, selector, xpath }: WebElementContextPayload): string {
  return JSON.stringify([tabId, pageUrl, selector, xpath]);
}

export function dockElementContextKey({ surfaceKind, tabId, ref }: DockElementContextPayload): string {
  return JSON.stringify([surfaceKind, tabId, ref]);
}

/** Returns the comment on one line, or an empty string if there is none. */
export function normalizeDockElementComment(comment: string | undefined): string {
  return (comment ?? '').replace(/\s+/g, ' ').trim();
}

export function hasCommentedDockElement(elements: readonly DockElementContextPayload[]): boolean {
  return elements.some(({ comment }) => comment?.trim());
}
