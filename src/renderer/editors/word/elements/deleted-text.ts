import { revisionItemsOf } from '@docx-editor.dev/core/store';
import type { WordEngine } from './engine.ts';
import { DELETED } from './text-changes.ts';

/**
 * A tracked change keeps the text that it deletes in the document, where nobody sees it. This puts `DELETED` in its
 * place, so that the agent neither reads nor replaces it, and all offsets stay.
 */
export function hideDeleted(engine: WordEngine, nodeId: string | undefined, text: string): string {
  // By UTF-16 unit, as the editor counts.
  const units = text.split('');
  for (const part of engine.surface?.session.storyParts() ?? []) {
    for (const { revisionKind, ranges } of revisionItemsOf(part)) {
      if (revisionKind !== 'delete' && revisionKind !== 'moveFrom') continue;
      for (const { start, end } of ranges) {
        if (start.paragraphId === nodeId) units.fill(DELETED, start.offset, end.offset);
      }
    }
  }
  return units.join('');
}

export const withoutDeleted = (text: string) => text.replaceAll(DELETED, '');
