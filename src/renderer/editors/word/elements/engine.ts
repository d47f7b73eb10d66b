import type { DocxEditorInstance } from '@docx-editor.dev/core/editor';
import { hideDeleted } from './deleted-text.ts';

export type WordEngine = DocxEditorInstance;

export interface ParagraphSummary {
  paraId: string;
  text: string;
  styleId?: string;
}

/** The body, a header or footer, a note or a text box. The editor writes only to the one that is active. */
export type WordScope = ReturnType<WordEngine['getActiveScope']>;

/** How to find a picked paragraph again that is not in the body's list. */
export interface ParagraphHint {
  nodeId: string;
  scope?: WordScope;
}

/** Reads a paragraph that is not in the body's list, by the editor's node id. */
export type ParagraphReader = (nodeId: string) => string | undefined;

/** A question that the editor fails on counts as unanswered. */
export function attempt<T>(ask: () => T): T | undefined {
  try {
    return ask();
  } catch {
    return undefined;
  }
}

export const sameParaId = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();

/** The body's paragraphs, without those in text boxes. */
export function readParagraphSummaries(engine: WordEngine): ParagraphSummary[] {
  const paragraphs = attempt(() => engine.query({ type: 'paragraphs' })) ?? [];
  return paragraphs.flatMap(({ paraId, text, styleId }) => (paraId ? { paraId, text, styleId } : []));
}

export function currentParagraphText(engine: WordEngine, paraId: string): string | undefined {
  const text = readParagraphSummaries(engine).find((each) => sameParaId(each.paraId, paraId))?.text;
  return text && hideDeleted(engine, nodeIdOf(engine, paraId), text);
}

export function nodeIdOf(engine: WordEngine, paraId: string): string | undefined {
  return engine.surface?.session.nodeIdOf(paraId) ?? undefined;
}
