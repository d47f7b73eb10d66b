import type { ChatBlock, FileBlock } from '#shared/chat/chat';
import { isHttpUrl } from '#shared/files/preview-targets';
import { artifactFileName } from '../../artifacts/artifact-paths.ts';
import type { DraftContent, PlacedChip } from '../../chat-model/composer-draft.ts';
import { findFileNames, withFileChips } from '../../chat-model/file-names.ts';

/** Puts the files that the text names in their places, as the composer showed them, and the others first. */
export function placeFiles(blocks: readonly ChatBlock[]): { files: FileBlock[]; blocks: ChatBlock[] } {
  let files = blocks.filter((block) => block.type === 'file');
  const placed = blocks.flatMap((block): ChatBlock[] => {
    if (block.type === 'file') return [];
    if (block.type !== 'text') return [block];
    const found = findFileNames(block.text, files);
    files = files.filter((file) => !found.some((one) => one.file === file));
    const pieces = found.flatMap(({ file, from }, index): ChatBlock[] => [
      { ...block, text: block.text.slice(found[index - 1]?.to ?? 0, from) },
      file,
    ]);
    return [...pieces, { ...block, text: block.text.slice(found.at(-1)?.to ?? 0) }];
  });
  return { files, blocks: placed };
}

/** A question as the composer would hold it. Files that aren't on this computer can't be attached again. */
export function draftOfQuestion(blocks: readonly ChatBlock[]): DraftContent {
  let text = '';
  const chips: PlacedChip[] = [];
  for (const block of blocks) {
    if (block.type === 'text') text += block.text;
    else if (block.type === 'skill' && block.name) chips.push({ kind: 'skill', name: block.name, offset: text.length });
  }
  const files = blocks.flatMap((block) => {
    if (block.type !== 'file' || !block.url || isHttpUrl(block.url)) return [];
    return [{ name: block.name ?? artifactFileName(block.url), path: block.url }];
  });
  return withFileChips({ text, chips }, files);
}
