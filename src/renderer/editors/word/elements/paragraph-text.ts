import { paragraphTextOf } from '@docx-editor.dev/core/store';
import { attempt, type WordEngine } from './engine.ts';

/** Reads from the document itself, which also has headers, notes, and paragraphs that are not on screen. */
export function readStoredParagraphText(engine: WordEngine, nodeId: string): string | undefined {
  for (const part of engine.surface?.session.storyParts() ?? []) {
    const text = attempt(() => paragraphTextOf(part, nodeId));
    if (typeof text === 'string') return text;
  }
  return undefined;
}

export function readTextboxParagraphText(root: Element | null, nodeId: string): string | undefined {
  const fragments = root?.querySelectorAll<HTMLElement>('.docx-drawing-textbox-content .docx-paragraph-fragment') ?? [];
  return [...fragments].find(({ dataset }) => (dataset.textboxParagraphId ?? dataset.paragraphId) === nodeId)
    ?.textContent;
}
