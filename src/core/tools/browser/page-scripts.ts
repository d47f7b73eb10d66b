// The functions passed to `call` run in web pages, so each may use only its arguments and its own body.
import { elementRulesSource, sourceOf } from '#shared/browser/element-rules';
import { createRefs } from '#shared/browser/refs';
import { standsApart } from '#shared/browser/stands-apart';
import { readChanges } from './page/changes.ts';
import {
  type StaleRef,
  copySelected,
  inspectTarget,
  isMoving,
  markTarget,
  pasteIntoCode,
  readFocusedField,
  readOutcome,
  readScroll,
  resolveRef,
  setControlValue,
} from './page/controls.ts';
import { type Point, createPageTree } from './page/page-tree.ts';
import { endPress, guardPress } from './page/press.ts';
import { type Sight, createSight } from './page/sight.ts';
import { SELECTORS } from './page/snapshot/page-tools.ts';
import { type BrowserSnapshot, SNAPSHOT_STEPS, snapshotMain } from './page/snapshot/snapshot.ts';

const SNAPSHOT_MAX_ELEMENTS = 200;
const SNAPSHOT_LIMIT = 1000;

export interface ElementAtPoint extends ReturnType<Sight['placeOf']> {
  ref: string;
  tag: string;
  text: string;
}

/** Script text, typed with the value that it has in the page. */
export type PageScript<T> = string & { value?: T };

const sightSource = () =>
  `(${String(createSight)})((${String(createPageTree)})(${String(standsApart)}), (${String(createRefs)})())`;
/** Stands for an argument that is created in the page. */
const SIGHT = createSight as unknown as Sight;

/** Values are written as JSON, so none can change the script. */
function call<A extends unknown[], T>(main: (...args: A) => T, ...args: A): PageScript<T> {
  const sources = args.map((arg) => (arg === SIGHT ? sightSource() : (JSON.stringify(arg) ?? 'undefined')));
  return `(${String(main)})(${sources.join()})`;
}

const guarded = <T>(measured: PageScript<T>, ref: string, presses: number): PageScript<T> =>
  `(${String(guardPress)})(${measured}, ${JSON.stringify(ref)}, ${presses}, ${sightSource()})`;

export const buildResolveRefScript = (ref: string, isPlace = false) => call(resolveRef, ref, isPlace, SIGHT);
/** Measures the element of a ref for a click with this many presses. */
export const buildAimScript = (ref: string, presses: number) => guarded(buildResolveRefScript(ref), ref, presses);
/** Marks the element at a point for a click, and returns its text. */
export const buildAimAtScript = (point: Point, presses: number): PageScript<string> =>
  `[${buildMarkTargetScript(point)}, ${guarded(JSON.stringify(point), 'target', presses)}][0]`;
export const buildEndPressScript = () => call(endPress);
export const buildElementAtPointScript = (x: number, y: number, ref: string) =>
  call(elementAtPoint, { x, y, ref }, SIGHT);
export const buildSetControlValueScript = (ref: string, value: string) => call(setControlValue, ref, value, SIGHT);
export const buildInspectTargetScript = (ref: string) => call(inspectTarget, ref, SIGHT);
export const buildMarkTargetScript = (point?: Point) => call(markTarget, point, SIGHT);
export const buildOutcomeScript = (ref: string) => call(readOutcome, ref, SIGHT);
export const buildLinesScript = () => call((sight: Sight) => sight.lines(), SIGHT);
export const buildChangesScript = (isStart = false) => call(readChanges, isStart, SIGHT);
export const buildKeepRowScript = (ref: string) => call(keepRow, ref, SIGHT);
export const buildViewScript = () => call(readView);
export const buildFocusedFieldScript = () => call(readFocusedField, SIGHT);
export const buildPasteIntoCodeScript = (text: string) => call(pasteIntoCode, text, SIGHT);
export const buildFocusedTextScript = () => call((sight: Sight) => sight.contentOf(sight.focused()!), SIGHT);
export const buildCopyScript = () => call(copySelected, SIGHT);
export const buildMovingScript = () => call(isMoving);
export const buildScrollScript = (point?: Point) => call(readScroll, point, SIGHT);
export const buildBrowserProbeWaitScript = (wanted: { selector?: string; text?: string }) =>
  call(probeWait, wanted, SIGHT);
export const buildTextScript = (selector: string | undefined, maxChars: number) =>
  call(readText, selector, maxChars, SIGHT);

export const buildElementTextScript = (ref: string, maxChars: number) => call(readElement, ref, maxChars, SIGHT);

export function buildBrowserSnapshotScript(max = SNAPSHOT_MAX_ELEMENTS): PageScript<BrowserSnapshot> {
  const limit = Math.floor(Math.min(Math.max(max, 1), SNAPSHOT_LIMIT));
  const tools = `{ rules: ${elementRulesSource()}, sight: ${sightSource()}, selectors: ${JSON.stringify(SELECTORS)} }`;
  return `(${String(snapshotMain)})(${limit}, ${tools}, ${sourceOf(SNAPSHOT_STEPS)})`;
}

function elementAtPoint(at: Point & { ref: string }, sight: Sight): ElementAtPoint | null {
  const element = sight.topmostAt(at);
  if (!element) return null;
  sight.refs.set(at.ref, element);
  const text = sight.textOf(element).replace(/\s+/g, ' ').trim().slice(0, 100);
  return { ref: at.ref, tag: element.tagName.toLowerCase(), text, ...sight.placeOf(element) };
}

function readView() {
  return { x: scrollX, y: scrollY, width: innerWidth, height: innerHeight, ratio: devicePixelRatio };
}

function keepRow(ref: string, sight: Sight): void {
  sight.refs.keepRowOf(ref);
}

function probeWait({ selector, text }: { selector?: string; text?: string }, sight: Sight): boolean {
  if (selector && sight.find(selector)) return true;
  // The agent may not know what separates two texts.
  const join = (part: string) => part.replace(/\s+/g, '');
  return Boolean(text && document.body && join(sight.textOf(document.body)).includes(join(text)));
}

function readElement(ref: string, maxChars: number, sight: Sight): { text: string; truncated: boolean } | StaleRef {
  const element = sight.refs.get(ref);
  const now = sight.refs.changeOf(ref);
  if (!element || now !== undefined) return { error: 'stale-ref', now };
  const text = sight.contentOf(element);
  return { text: text.slice(0, maxChars), truncated: text.length > maxChars };
}

function readText(
  selector: string | undefined,
  maxChars: number,
  sight: Sight,
): { text: string; truncated: boolean } | null {
  const target = selector ? sight.find(selector) : document.body;
  const text = target && sight.contentOf(target);
  return text === null ? null : { text: text.slice(0, maxChars), truncated: text.length > maxChars };
}
