import {
  AUTHORABLE_RUN_PROPERTIES,
  authoredProperties,
  paragraphTextOf,
  parentNodeOf,
  propertyContainer,
  runsCovering,
} from '@docx-editor.dev/core/store';
import { attempt, type WordEngine } from './engine.ts';

/** Reads from the document itself, which also has headers, notes, and paragraphs that are not on screen. */
export function readStoredParagraphText(engine: WordEngine, nodeId: string): string | undefined {
  for (const part of engine.surface?.session.storyParts() ?? []) {
    const text = attempt(() => paragraphTextOf(part, nodeId));
    if (typeof text === 'string') return text;
  }
  return undefined;
}

/** Returns what tells the format of each character in a range of a paragraph, and its link or content control. */
export function readFormats(engine: WordEngine, nodeId: string, start: number, end: number): string[] {
  const parts = engine.surface?.session.storyParts() ?? [];
  const part = parts.find((each) => typeof attempt(() => paragraphTextOf(each, nodeId)) === 'string');
  const formats = new Map<string, string>();
  return Array.from({ length: end - start }, (_, index) => {
    const run = part && runsCovering(part, nodeId, start + index, start + index + 1)[0];
    if (!run) return '';
    if (!formats.has(run.id)) {
      const properties = authoredProperties(propertyContainer(run, 'runProperties', 'rPr'), AUTHORABLE_RUN_PROPERTIES);
      formats.set(run.id, JSON.stringify([parentNodeOf(part, run.id)?.id, properties]));
    }
    return formats.get(run.id)!;
  });
}

export function readTextboxParagraphText(root: Element | null, nodeId: string): string | undefined {
  const fragments = root?.querySelectorAll<HTMLElement>('.docx-drawing-textbox-content .docx-paragraph-fragment') ?? [];
  return [...fragments].find(({ dataset }) => (dataset.textboxParagraphId ?? dataset.paragraphId) === nodeId)
    ?.textContent;
}
