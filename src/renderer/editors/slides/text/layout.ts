import type { CSSProperties } from 'react';
import { officeFontStack } from '#shared/files/office-fonts';
import type { EditorElement } from '#shared/slides/model';

export const DEFAULT_FONT = '微软雅黑';

const SHAPE_TEXT = { content: '', defaultFontName: DEFAULT_FONT, defaultColor: '#000', align: 'middle' } as const;
const PLACEMENTS = { top: 'flex-start', middle: 'center', bottom: 'flex-end' };

/** Whether the element's height follows its text. */
export const growsWithText = ({ type, fixedHeight }: EditorElement) => type === 'text' && !fixedHeight;

/** The styles of the column that holds the paragraphs of a text box or a shape. */
export function textAreaStyle(element: EditorElement): CSSProperties {
  const isShape = element.type === 'shape';
  const layout: NonNullable<EditorElement['text']> = isShape ? (element.text ?? SHAPE_TEXT) : element;
  const { l, t, r, b } = layout.textInset ?? { l: 10, t: 10, r: 10, b: 10 };
  return {
    height: growsWithText(element) ? undefined : '100%',
    padding: `${t}px ${r}px ${b}px ${l}px`,
    justifyContent: PLACEMENTS[(isShape ? layout.align : element.vAlign) ?? 'top'],
    color: layout.defaultColor,
    fontFamily: officeFontStack(layout.defaultFontName),
    fontSize: layout.fontSize,
    // Single spacing, as for text without a spacing of its own in the file.
    lineHeight: layout.lineHeight ?? 1.2,
    letterSpacing: element.wordSpace ?? 0,
    textIndent: element.textIndent ?? 0,
    whiteSpace: layout.wordWrap === false ? 'pre' : 'pre-wrap',
    '--paragraph-space': `${layout.paragraphSpace ?? 5}px`,
  } as CSSProperties;
}
