import type { NamedPath } from '#shared/bridge/files';
import {
  type DockElementContextPayload,
  dockElementContextKey,
  hasCommentedDockElement,
  type WebElementContextPayload,
  webElementContextKey,
} from '#shared/chat/elements';
import { isCloudAttachmentPath } from './cloud-attachment-path.ts';

export const MAX_CHAT_ATTACHMENT_FILES = 50;

/** `modifiedAt` is the modification time of the file, for a copy that was made for the cloud agent. */
export type ComposerUploadState =
  | { status: 'uploading' }
  | { status: 'done'; fileUrl: string; fileId: string; mimeType?: string; uploadedAt: number; modifiedAt?: number }
  | { status: 'failed'; error: string; isFinal?: boolean };

/** Keyed by `fileKey`. */
export type UploadStates = Record<string, ComposerUploadState>;

export type Chip =
  | { kind: 'skill'; name: string; isOffered?: boolean }
  /** `isOffered` means that the application has put it there, so it neither counts as written nor is uploaded yet. */
  | { kind: 'file'; name: string; path: string; isOffered?: boolean }
  | { kind: 'category'; name: string; iconUrl?: string };

/** A chip adds nothing to the text. Its offset is the number of UTF-16 code units before it. */
export type PlacedChip = Chip & { offset: number };

/** What the editing surface holds. The chips are in document order. */
export interface DraftContent {
  text: string;
  chips: PlacedChip[];
}

/** Everything that the user has put into one composer. */
export interface ComposerDraft extends DraftContent {
  /** What another page has put at the end of the text. The next one replaces it if the user hasn't changed it. */
  prompt?: string;
  uploadStates: UploadStates;
  webElements: WebElementContextPayload[];
  dockElements: DockElementContextPayload[];
}

export const EMPTY_DRAFT: ComposerDraft = { text: '', chips: [], uploadStates: {}, webElements: [], dockElements: [] };

export function fileKey(path: string): string {
  return path.toLocaleLowerCase();
}

export function filesOf({ chips }: DraftContent): NamedPath[] {
  return chips.filter((chip) => chip.kind === 'file').map(({ name, path }) => ({ name, path }));
}

const isOfferedFile = (chip: Chip) => chip.kind === 'file' && chip.isOffered === true;

/** The files that have an upload state. A drive file is uploaded only at the send, once it has a local copy. */
export function localFilesOf({ text, chips }: DraftContent): NamedPath[] {
  const own = { text, chips: chips.filter((chip) => !isOfferedFile(chip)) };
  return filesOf(own).filter(({ path }) => !isCloudAttachmentPath(path));
}

export function isDraftEmpty({ text, chips, webElements, dockElements }: ComposerDraft): boolean {
  return !text && chips.every(isOfferedFile) && webElements.length + dockElements.length === 0;
}

/** Skills and web elements alone do not say what the agent should do. */
export function canSubmit({ text, chips, dockElements }: ComposerDraft): boolean {
  return (
    /\S/.test(text) ||
    chips.some((chip) => chip.kind === 'file' && !isOfferedFile(chip)) ||
    hasCommentedDockElement(dockElements)
  );
}

/** Replaces the text and keeps the chips. The new text goes after the category chip, or else after all chips. */
export function withText(draft: ComposerDraft, text: string): ComposerDraft {
  const hasCategory = draft.chips.some(({ kind }) => kind === 'category');
  const chips = draft.chips.map((chip) => ({
    ...chip,
    offset: hasCategory && chip.kind !== 'category' ? text.length : 0,
  }));
  return { ...draft, text, chips };
}

/** The draft without what `withPrompt` has added at its end, unless the user has changed it. */
function withoutPrompt({ prompt = '', ...draft }: ComposerDraft): ComposerDraft {
  const end = draft.text.endsWith(prompt) ? draft.text.length - prompt.length : draft.text.length;
  const text = draft.text.slice(0, end).trimEnd();
  const chips = draft.chips
    .filter((chip) => !(chip.kind === 'skill' && chip.isOffered && chip.offset === end))
    .map((chip) => ({ ...chip, offset: Math.min(chip.offset, text.length) }));
  return { ...draft, text, chips };
}

/** Adds a prompt that begins with the skills below the user's own text. */
export function withPrompt(draft: ComposerDraft, prompt: string, skills: string[] = []): ComposerDraft {
  const own = withoutPrompt(draft);
  const { text, chips } = own.text
    ? { text: [own.text, prompt].filter(Boolean).join('\n'), chips: own.chips }
    : withText(own, prompt);
  const present = new Set(chips.map(chipKey));
  const offset = text.length - prompt.length;
  const offered = [...new Set(skills)]
    .map((name): PlacedChip => ({ kind: 'skill', name, isOffered: true, offset }))
    .filter((chip) => !present.has(chipKey(chip)));
  return { ...own, text, chips: [...chips, ...offered].toSorted((a, b) => a.offset - b.offset), prompt };
}

export function withChipsAtEnd(draft: ComposerDraft, chips: Chip[]): ComposerDraft {
  return { ...draft, chips: [...draft.chips, ...chips.map((chip) => ({ ...chip, offset: draft.text.length }))] };
}

/** An element that is picked again replaces its earlier capture. */
export function withElements(
  draft: ComposerDraft,
  { webElements = [], dockElements = [] }: Partial<Pick<ComposerDraft, 'webElements' | 'dockElements'>>,
): ComposerDraft {
  return {
    ...draft,
    webElements: uniqueBy([...draft.webElements, ...webElements], webElementContextKey),
    dockElements: uniqueBy([...draft.dockElements, ...dockElements], dockElementContextKey),
  };
}

/** Puts the second draft on a new line after the first. A skill, file or element that both hold is kept once. */
export function joinDrafts(first: ComposerDraft, second: ComposerDraft): ComposerDraft {
  const tail = second.text.trim() ? second.text : '';
  const text = [first.text, tail].filter(Boolean).join('\n');
  const start = text.length - tail.length;
  const taken = new Set(first.chips.map(chipKey));
  const moved = second.chips
    .filter((chip) => !taken.has(chipKey(chip)))
    .map((chip) => ({ ...chip, offset: Math.min(start + chip.offset, text.length) }));
  const chips = [...first.chips, ...moved];
  const category = chips.filter(({ kind }) => kind === 'category').map((chip) => ({ ...chip, offset: 0 }));
  return {
    ...withElements(first, second),
    text,
    chips: [...category, ...chips.filter(({ kind }) => kind !== 'category')],
    uploadStates: { ...first.uploadStates, ...second.uploadStates },
  };
}

/** Leaves out the uploads that are still running. The code that takes over the draft joins them. */
export function withSettledUploads(draft: ComposerDraft): ComposerDraft {
  const settled = Object.entries(draft.uploadStates).filter(([, { status }]) => status !== 'uploading');
  return { ...draft, uploadStates: Object.fromEntries(settled) };
}

/** A draft holds at most one chip for each key. */
export function chipKey(chip: Chip): string {
  if (chip.kind === 'category') return chip.kind;
  return chip.kind === 'file' ? `file:${fileKey(chip.path)}` : `skill:${chip.name}`;
}

export function uniqueBy<T>(items: T[], keyOf: (item: T) => string): T[] {
  return [...new Map(items.map((item) => [keyOf(item), item])).values()];
}
