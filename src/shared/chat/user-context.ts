import type { PickedConnector } from '../connectors/connectors.ts';
import { stripCronScheduleNameSuffix } from '../cron/job-names.ts';
import { formatTimestamp } from '../lib/format-time.ts';
import { parseJson } from '../lib/json.ts';
import type { BlockOf, ChatAttachment, ChatBlock, ExpertIdentity, FileBlock } from './chat.ts';
import { parseElementContextBlocks, stripElementContextBlocks } from './element-blocks-reader.ts';
import {
  type DockElementContextPayload,
  type ElementPayload,
  isDockElementContextPayload,
  isWebElementAnchor,
  isWebElementContextPayload,
  type WebElementAnchor,
  type WebElementContextPayload,
  webElementContextKey,
} from './elements.ts';

/**
 * The text sent to the agent for a user turn: "/skill" prefixes, one line of JSON with the composer's context, a blank
 * line, the user's text, then the blocks of picked elements. History stores all of it, so code that displays or reports
 * a user message parses it with this module.
 */

export interface ComposerContextFile {
  name: string;
  path: string;
}

/** The position of a skill chip in the user's text, in UTF-16 code units. */
export interface SkillAnchor {
  name: string;
  offset: number;
}

/** What the user has added to the text of a message, besides files. */
export interface PickedContext {
  skillNames?: string[];
  skillAnchors?: SkillAnchor[];
  webElements?: WebElementContextPayload[];
  dockElements?: DockElementContextPayload[];
  category?: string;
}

export interface SendContext extends PickedContext {
  files?: ComposerContextFile[];
  /** The copies of the attachments in the upload store. */
  uploadedFiles?: ChatAttachment[];
  expertIdentity?: ExpertIdentity;
  connectors?: PickedConnector[];
}

/** A file that is only attached as a copy stays the user's own, so the question names it and not the copy. */
export function blockOfUpload({ name, mimeType, uri, path }: ChatAttachment): FileBlock {
  return { type: 'file', name, mimeType, ...(path ? { url: path, sourceUrl: uri } : { url: uri }) };
}

interface InjectedContext {
  timestamp: string;
  files?: ComposerContextFile[];
  skillNames?: string[];
  skillAnchors?: SkillAnchor[];
  skillName?: string;
  category?: string;
  categoryIcon?: string;
}

export interface ParsedInjectedContext {
  text: string;
  files: ComposerContextFile[];
  skillNames: string[];
  skillAnchors: SkillAnchor[];
  category: string;
  categoryIcon: string;
}

export function buildAgentInput(text: string, context: SendContext = {}): string {
  const skillNames = collectSkillNames(context);
  const category = context.category?.trim();
  const injected: InjectedContext = { timestamp: formatTimestamp(new Date()) };
  if (context.files?.length) injected.files = context.files;
  if (skillNames[0] !== undefined) {
    injected.skillNames = skillNames;
    if (context.skillAnchors?.length) injected.skillAnchors = context.skillAnchors;
    injected.skillName = skillNames[0];
  }
  if (category) injected.category = category;
  // A name containing whitespace would break the prefix. The JSON still includes it.
  const prefix = skillNames
    .filter((name) => !/\s/.test(name))
    .map((name) => `/skill ${name} `)
    .join('');
  return `${prefix}<zarn_context>${JSON.stringify(injected)}</zarn_context>\n\n${text}`;
}

function collectSkillNames(context: SendContext): string[] {
  return (context.skillNames ?? []).map((name) => name.trim()).filter(Boolean);
}

const CONTEXT_LINE = /^((?:\/skill\s+\S+\s+)*)<zarn_context>([^\r\n]*)<\/zarn_context>\s*/;
const LOCAL_FILES = /^(?:\/skill\s+(\S+)\s+)?<local_files>\r?\n(?:-[ \t].*\r?\n)*<\/local_files>\s*/;
const SINGLE_SKILL = /^\/skill\s+(\S+)\s+/;

/** Returns undefined if the text has no context. */
export function parseInjectedContext(text: string): ParsedInjectedContext | undefined {
  const normalised = stripLegacyConnectorHint(stripCronCreateHint(stripWorkspaceDirective(text)));

  const line = CONTEXT_LINE.exec(normalised);
  if (line) {
    const injected = parseJson(line[2]!) as Partial<Record<keyof InjectedContext, unknown>> | null | undefined;
    if (injected === undefined || injected === null) return undefined;
    return {
      text: normalised.slice(line[0].length),
      files: entries(injected.files, isComposerContextFile),
      skillNames: readSkillNames(injected.skillNames, line[1]!, injected.skillName),
      skillAnchors: entries(injected.skillAnchors, isSkillAnchor),
      category: trimmedText(injected.category),
      categoryIcon: trimmedText(injected.categoryIcon),
    };
  }

  const none = { files: [], skillNames: [], skillAnchors: [], category: '', categoryIcon: '' };
  const legacy = LOCAL_FILES.exec(normalised);
  if (legacy) {
    return {
      ...none,
      text: normalised.slice(legacy[0].length),
      files: parseLegacyFiles(legacy[0]),
      skillNames: legacy[1] ? [legacy[1]] : [],
    };
  }
  const skill = SINGLE_SKILL.exec(normalised);
  if (skill) return { ...none, text: normalised.slice(skill[0].length), skillNames: [skill[1]!] };
  return normalised === text ? undefined : { ...none, text: normalised };
}

function readSkillNames(listed: unknown, prefix: string, single: unknown): string[] {
  const names = entries(listed, isNonBlankText);
  if (names.length > 0) return names;
  const prefixed = [...prefix.matchAll(/\/skill\s+(\S+)/g)].map((match) => match[1]!);
  if (prefixed.length > 0) return prefixed;
  const name = trimmedText(single);
  return name ? [name] : [];
}

function parseLegacyFiles(text: string): ComposerContextFile[] {
  const files: ComposerContextFile[] = [];
  for (const line of text.split(/\r?\n/)) {
    const match = /^-\s+("(?:[^"\\]|\\.)*"):\s+("(?:[^"\\]|\\.)*")\s*$/.exec(line);
    const name = match && parseJson(match[1]!);
    const path = match && parseJson(match[2]!);
    if (typeof name === 'string' && typeof path === 'string') files.push({ name, path });
  }
  return files;
}

/** Removes the workspace and time notes that earlier versions added around the user's text. */
function stripWorkspaceDirective(text: string): string {
  let rest = text.trimEnd();
  if (rest.includes('<zarn_workspace>') || rest.includes('<zarn_time>')) {
    rest = rest
      .replace(/^<zarn_workspace>.*<\/zarn_workspace>\r?\n(?:【工作空间】.*\r?\n\r?\n)?/, '')
      .replace(/(?:\r?\n){2}<zarn_workspace>.*<\/zarn_workspace>\r?\n【工作空间】.*$/, '')
      .replace(/(?:\r?\n){2}<zarn_time>.*<\/zarn_time>\r?\n【当前时间】.*$/, '');
  }
  if (rest.includes('【工作空间】当前项目目录是') || rest.includes('【当前时间】现在是')) {
    // Match whole lines only: the user's surrounding text must stay visible and be moderated.
    rest = rest.replace(/^[ \t]*(?:【工作空间】当前项目目录是|【当前时间】现在是).*$/gm, '');
  }
  if (rest.startsWith('【工作空间】')) rest = rest.replace(/^.*/, '');
  return rest.trim();
}

/** Removes the closing note that asks the agent to create a scheduled task. */
function stripCronCreateHint(text: string): string {
  return text.replace(/\n\n<zarn_cron_create>.*<\/zarn_cron_create>$/, '');
}

/** Removes the closing note that lists the selected connectors. */
function stripLegacyConnectorHint(text: string): string {
  return text.replace(/\n\n<zarn_connectors>.*<\/zarn_connectors>$/, '');
}

/** Returns what the user typed, without the injected context. */
export function restoreVisibleUserText(stored: string): string {
  const typed = stripLegacyConnectorHint(
    stripWorkspaceDirective(stripCronCreateHint(stripElementContextBlocks(stored))),
  );
  return stripCronScheduleNameSuffix(parseInjectedContext(typed)?.text ?? typed);
}

/** Adds the description of a scheduled task to the context line, where the chat doesn't show it. */
export function withCronContext(input: string, cronContext: string): string {
  return cronContext ? withContext(input, { cronContext }) : input;
}

/** Adds the instructions for the turn's connectors to the context line. */
export function withConnectorInstruction(input: string, connectorInstruction: string): string {
  return connectorInstruction ? withContext(input, { connectorInstruction }) : input;
}

function withContext(input: string, members: object): string {
  const [line = '', prefix = '', json = '{}'] = CONTEXT_LINE.exec(input) ?? [];
  const injected = JSON.stringify({ ...(parseJson(json) as object), ...members });
  return `${prefix}<zarn_context>${injected}</zarn_context>\n\n${input.slice(line.length)}`;
}

/** Removes only the context line. A user can type any of the other notes, so moderation must see them. */
export function stripContextLine(stored: string): string {
  return stored.replace(CONTEXT_LINE, '');
}

/** Converts the blocks of a stored user message to the blocks that the chat displays. */
export function restoreVisibleUserBlocks(blocks: ChatBlock[]): ChatBlock[] {
  const stored = blocks.map((block) => (block.type === 'text' ? block.text : '')).join('');
  const { web, dock, webAnchors } = parseElementContextBlocks(stored);
  const hasElements = web.length + dock.length > 0;
  const elements = { webElements: web, webElementAnchors: webAnchors, dockElements: dock };
  const context = parseInjectedContext(hasElements ? stripElementContextBlocks(stored) : stored);
  if (context) {
    return [
      ...composeUserBlocks(stripCronScheduleNameSuffix(context.text), { ...context, ...elements }),
      ...context.files.map((file): ChatBlock => ({ type: 'file', name: file.name, url: file.path })),
      ...blocks.filter((block) => block.type !== 'text' && block.type !== 'file' && block.type !== 'skill'),
    ];
  }
  const visible = (text: string) => stripCronScheduleNameSuffix(stripElementContextBlocks(text));
  return hasElements
    ? [...composeUserBlocks(visible(stored), elements), ...blocks.filter((block) => block.type !== 'text')]
    : blocks.map((block) => (block.type === 'text' ? { ...block, text: visible(block.text) } : block));
}

export interface UserBlockOptions extends PickedContext {
  webElementAnchors?: WebElementAnchor[];
  categoryIcon?: string;
}

export function composeUserBlocks(text: string, options: UserBlockOptions = {}): ChatBlock[] {
  const category = options.category?.trim();
  const icon = options.categoryIcon?.trim();
  const elementBlock = (webElement: ElementPayload): ChatBlock => ({ type: 'web_element', webElement });
  const web = entries(options.webElements, isWebElementContextPayload);
  const placed = entries(options.webElementAnchors, isWebElementAnchor).flatMap(({ key, offset }) => {
    const element = web.findLast((candidate) => webElementContextKey(candidate) === key);
    return element ? [{ offset, element }] : [];
  });
  const lead: ChatBlock[] = [
    ...(category ? [{ type: 'category', name: category, ...(icon && { icon }) } as const] : []),
    ...web.filter((candidate) => !placed.some(({ element }) => element === candidate)).map(elementBlock),
    ...entries(options.dockElements, isDockElementContextPayload).map(elementBlock),
  ];
  const anchors = entries(options.skillAnchors, isSkillAnchor);
  const anchored: AnchoredBlock[] = [
    ...anchors.map(({ name, offset }) => ({ offset, block: { type: 'skill', name } as const })),
    ...placed.map(({ offset, element }) => ({ offset, block: elementBlock(element) })),
  ];
  if (anchored.length > 0) return [...lead, ...interleaveBlocks(text, anchored)];
  const skills = (options.skillNames ?? []).filter(isNonBlankText).map((name): ChatBlock => ({ type: 'skill', name }));
  return [...lead, ...skills, { type: 'text', text }];
}

export interface AnchoredBlock {
  offset: number;
  block: ChatBlock;
}

function interleaveBlocks(text: string, anchors: AnchoredBlock[]): ChatBlock[] {
  const blocks: ChatBlock[] = [];
  const textBlock = (from: number, to?: number): BlockOf<'text'> => ({ type: 'text', text: text.slice(from, to) });
  let cursor = 0;
  for (const anchor of anchors.toSorted((a, b) => a.offset - b.offset)) {
    const position = Math.min(Math.max(anchor.offset, 0), text.length);
    if (position > cursor) blocks.push(textBlock(cursor, position));
    blocks.push(anchor.block);
    cursor = position;
  }
  if (cursor < text.length) blocks.push(textBlock(cursor));
  return blocks;
}

function entries<T>(value: unknown, accepts: (entry: unknown) => entry is T): T[] {
  return Array.isArray(value) ? value.filter(accepts) : [];
}

function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

function isNonBlankText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

function isComposerContextFile(value: unknown): value is ComposerContextFile {
  const file = value as Partial<ComposerContextFile> | null;
  return typeof file?.name === 'string' && typeof file.path === 'string';
}

function isSkillAnchor(value: unknown): value is SkillAnchor {
  const anchor = value as Partial<SkillAnchor> | null;
  return typeof anchor?.name === 'string' && Number.isFinite(anchor.offset);
}
