/*
 * Turns the element blocks in a message back into payloads, and separates them from the text that
 * the user typed. The input is cut at the first block title, split into sections by title and
 * heading, and each section is parsed into a payload that must pass its type guard. Anchors are
 * collected along the way, so that a payload can be put back at its place in the text. The Chinese
 * labels are the format itself: they must match those written by element-blocks.ts, or the values
 * are silently lost.
 */
import { parseJson } from '../lib/json.ts';
import { DOCK_ELEMENT_CONTEXT_TITLE, RESERVED_FIELD_KEYS, WEB_ELEMENT_CONTEXT_TITLE } from './element-blocks.ts';
import {
  type DockElementContextPayload,
  dockElementContextKey,
  isDockElementContextPayload,
  isWebElementContextPayload,
  normalizeDockElementComment,
  type WebElementAnchor,
  type WebElementContextPayload,
  webElementContextKey,
} from './elements.ts';

interface ElementContextBlocks {
  web: WebElementContextPayload[];
  dock: DockElementContextPayload[];
  /**
   * Holds an entry just for payloads whose section gives an insert position, so it can be shorter
   * than the payload list.
   */
  webAnchors: WebElementAnchor[];
  dockAnchors: WebElementAnchor[];
}

/**
 * The raw form of one element, before its values are typed and checked.
 */
interface Section {
  /** The labelled lines outside fences, in order. */
  lines: [label: string, value: string][];
  /** Fenced bodies by label. */
  bodies: Map<string, string>;
}

const TITLES = [WEB_ELEMENT_CONTEXT_TITLE, DOCK_ELEMENT_CONTEXT_TITLE];

/** Returns the text before the first element block. */
export function stripElementContextBlocks(text: string): string {
  const start = firstBlockStart(text);
  // Text without a block is returned as it is, including trailing whitespace.
  return start < text.length ? text.slice(0, start).trimEnd() : text;
}

export function parseElementContextBlocks(text: string): ElementContextBlocks {
  // The slice keeps the two line breaks before the title, because splitBlocks accepts a title only
  // after an empty line. Without a block the slice is empty and so are the lists.
  const blocks = splitBlocks(text.slice(firstBlockStart(text)));
  const web = readBlock(blocks.get(WEB_ELEMENT_CONTEXT_TITLE), parseSection, webElementContextKey);
  const dock = readBlock(blocks.get(DOCK_ELEMENT_CONTEXT_TITLE), parseDockSection, dockElementContextKey);
  return { web: web.payloads, dock: dock.payloads, webAnchors: web.anchors, dockAnchors: dock.anchors };
}

function firstBlockStart(text: string): number {
  // The text's length stands for "no block". A title must follow an empty line, so one at the very
  // start of the text doesn't count.
  return Math.min(text.length, ...TITLES.map((title) => text.indexOf(`\n\n${title}`)).filter((at) => at >= 0));
}

/** Returns the sections of the last block of each title. Nothing inside a fence counts as a title, heading or field. */
function splitBlocks(text: string): Map<string, Section[]> {
  const blocks = new Map<string, Section[]>();
  const lines = text.split('\n');
  let sections: Section[] = [];
  for (let index = 0; index < lines.length; index += 1) {
    const line = lines[index]!;
    // Titles and headings count only after an empty line, which is how the writer joins its
    // sections.
    const followsBlank = lines[index - 1] === '';
    const section = sections.at(-1);
    const [, fence, label = ''] = /^(`{3,})([^`]+)$/.exec(line) ?? [];
    if (followsBlank && TITLES.includes(line)) {
      // A fresh list replaces that of an earlier block with the same title, so the last block
      // wins.
      sections = [];
      blocks.set(line, sections);
    } else if (followsBlank && /^## 元素 \d+$/.test(line)) {
      sections.push({ lines: [], bodies: new Map() });
    } else if (section && fence) {
      // Only a line equal to the opening backticks closes the fence. The writer makes the fence
      // longer than any run of backticks in the body, so no body line can close it early. An
      // unclosed fence takes the rest of the text.
      const closing = lines.indexOf(fence, index + 1);
      const end = closing < 0 ? lines.length : closing;
      if (!section.bodies.has(label.trim())) section.bodies.set(label.trim(), lines.slice(index + 1, end).join('\n'));
      // Jumps to the closing line, so the loop never looks at the body as titles, headings or
      // fields.
      index = end;
    } else {
      // The label ends at the first full-width colon; later ones belong to the value. Fields
      // before the first heading have no section and are dropped.
      const field = /^- ([^：]+)：(.*)$/s.exec(line);
      if (field) section?.lines.push([field[1]!, field[2]!]);
    }
  }
  return blocks;
}

function readBlock<T>(
  sections: Section[] | undefined,
  parse: (section: Section) => T | undefined,
  keyOf: (payload: T) => string,
) {
  const payloads: T[] = [];
  const anchors: WebElementAnchor[] = [];
  for (const section of sections ?? []) {
    const payload = parse(section);
    // A section that fails its check loses its anchor too, so no anchor points to a missing
    // payload.
    if (!payload) continue;
    payloads.push(payload);
    const offset = toNumber(valueOf(section, '插入位置'));
    if (offset !== undefined) anchors.push({ key: keyOf(payload), offset });
  }
  return { payloads, anchors };
}

function parseSection(section: Section): WebElementContextPayload | undefined {
  const value = (label: string) => valueOf(section, label);
  const [, pageTitle, pageUrl] = /^(.*)（([^（]*)）$/s.exec(value('来源页面') ?? '') ?? [];
  // Reads whole numbers, as the writer rounds them. A missing measure becomes 0.
  const measure = (key: string) => Number(new RegExp(`${key}=(-?\\d+)`).exec(value('位置') ?? '')?.[1] ?? 0);
  const payload = {
    tabId: value('标签页'),
    pageUrl,
    pageTitle,
    tagName: value('标签'),
    selector: unquoted(value('选择器')),
    xpath: unquoted(value('XPath')),
    rect: { x: measure('x'), y: measure('y'), width: measure('宽'), height: measure('高') },
    capturedAt: toNumber(value('拾取时刻')),
    ...filled({
      frameUrl: /^([^\s（]+)(?:（|$)/.exec(value('所在框架') ?? '')?.[1],
      role: value('角色'),
      accessibleName: value('可访问名称'),
      ref: value('ref'),
      attributes: toRecord(splitAttributePairs(value('属性') ?? '').flatMap(parseAttribute)),
      text: section.bodies.get('文本'),
      nearbyText: section.bodies.get('页面上下文'),
      htmlExcerpt: section.bodies.get('HTML 摘录'),
    }),
  };
  // The values come from text that may have been altered, so the payload gets its type from this
  // check alone.
  return isWebElementContextPayload(payload) ? payload : undefined;
}

function parseDockSection(section: Section): DockElementContextPayload | undefined {
  const value = (label: string) => valueOf(section, label);
  // Any label that isn't reserved is a field of the document. This is why a new label in the
  // writer must also be added to RESERVED_FIELD_KEYS.
  const fields = section.lines.filter(([key]) => !RESERVED_FIELD_KEYS.has(key));
  const payload = {
    surfaceKind: value('类型'),
    tabId: value('标签页'),
    ref: unquoted(value('引用')),
    capturedAt: toNumber(value('拾取时刻')),
    ...filled({
      source: value('来源'),
      label: value('摘要'),
      comment: normalizeDockElementComment(value('评论')),
      editable: value('可编辑') === '是' || undefined,
      docVersion: toNumber(value('文档版本')),
      text: section.bodies.get('文本'),
      fields: toRecord(fields.map(([key, text]) => [key, typedValue(text)])),
    }),
  };
  return isDockElementContextPayload(payload) ? payload : undefined;
}

function valueOf({ lines }: Section, label: string): string | undefined {
  // The first line with the label wins if there are several.
  return lines.find(([name]) => name === label)?.[1];
}

function unquoted(value: string | undefined): string | undefined {
  if (value === undefined) return undefined;
  // The padded form with two or more backticks is tried first, since the single-backtick pattern
  // would match it too and leave inner quotes in the value.
  return /^(`{2,}) (.*) \1$/s.exec(value)?.[2] ?? /^`(.*)`$/s.exec(value)?.[1] ?? value;
}

/** Splits at each ", " outside a JSON string. */
function splitAttributePairs(value: string): string[] {
  const pairs: string[] = [];
  let start = 0;
  let isInString = false;
  for (let index = 0; index < value.length; index += 1) {
    // Skips the escaped character, so that an escaped quote doesn't end the string.
    if (value[index] === '\\') index += 1;
    else if (value[index] === '"') isInString = !isInString;
    else if (!isInString && value.startsWith(', ', index)) {
      pairs.push(value.slice(start, index));
      start = index + 2;
    }
  }
  return [...pairs, value.slice(start)];
}

function parseAttribute(pair: string): [string, string][] {
  // The name ends at the first equals sign, so a value may contain more of them. A pair without a
  // name or a JSON string as its value is dropped.
  const equals = pair.indexOf('=');
  const value = equals > 0 && parseJson(pair.slice(equals + 1));
  return typeof value === 'string' ? [[pair.slice(0, equals), value]] : [];
}

function toNumber(text: string | undefined): number | undefined {
  // Blank text must be ruled out first, because Number('') is 0.
  return text?.trim() && Number.isFinite(Number(text)) ? Number(text) : undefined;
}

function typedValue(text: string): string | number | boolean {
  // The text carries no type, so it is inferred: "7" becomes 7 and "true" becomes true, while an
  // empty string stays a string.
  return text === 'true' || text === 'false' ? text === 'true' : (toNumber(text) ?? text);
}

function toRecord<T>(entries: [string, T][]): Record<string, T> | undefined {
  return entries.length > 0 ? Object.fromEntries(entries) : undefined;
}

function filled(optional: Record<string, unknown>): Record<string, unknown> {
  // Drops undefined and empty strings but keeps 0 and false, so a document version of 0 survives.
  return Object.fromEntries(Object.entries(optional).filter(([, value]) => value !== undefined && value !== ''));
}
