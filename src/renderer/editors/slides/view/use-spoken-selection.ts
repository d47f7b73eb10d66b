/*
 * Announces a short description whenever the page, the selected elements or the range of cells
 * changes while the focus is inside the stage.
 */
import { type RefObject, useEffect } from 'react';
import { cutText } from '#shared/lib/cut-text';
import type { EditorElement } from '#shared/slides/model';
import { elementText } from '#shared/slides/text';
import { announce } from '../../../ui/announce.ts';
import { textOfCells } from '../model/elements.ts';
import type { SlideEditor } from '../model/slide-editor.ts';
import { useEditorState } from './context.ts';

const SPOKEN_LENGTH = 200;
/**
 * The record covers the whole union, so a new element type does not compile until it has a word
 * here.
 */
const KINDS: Record<EditorElement['type'], string> = {
  text: '文本框',
  shape: '形状',
  line: '线条',
  image: '图片',
  table: '表格',
  chart: '图表',
  latex: '公式',
  video: '视频',
  audio: '音频',
};

/** Says which element or page the stage's keys act on, since a screen reader passes them on and reads nothing there. */
export function useSpokenSelection(editor: SlideEditor, stage: RefObject<HTMLElement | null>): void {
  // These three values serve only to run the effect again; `describeSelection` reads the editor
  // itself.
  const slideIndex = useEditorState((state) => state.slideIndex);
  const selectedIds = useEditorState((state) => state.selectedIds);
  const cells = useEditorState((state) => state.cells);
  useEffect(() => {
    if (stage.current!.contains(document.activeElement)) return announce(describeSelection(editor));
  }, [editor, stage, slideIndex, selectedIds, cells]);
}

function describeSelection({ selection, state: { slides, slideIndex, cells } }: SlideEditor): string {
  const [element] = selection;
  // The index counts from 0, so 2 of 10 slides is spoken as page 3.
  if (!element) return `第 ${slideIndex + 1} / ${slides.length} 页`;
  if (selection.length > 1) return `已选中 ${selection.length} 个元素`;
  const text = cells ? textOfCells(element, cells) : elementText(element);
  // An element without text is announced by its kind alone, since the filter also removes the
  // colon's second part.
  return [KINDS[element.type], cutText(text.trim(), SPOKEN_LENGTH)].filter(Boolean).join('：');
}
