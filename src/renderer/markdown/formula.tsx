import { createElement, memo } from 'react';
import { renderLatex } from './render-latex.ts';

interface FormulaProps {
  tex: string;
  display?: boolean;
}

/** Invalid TeX is shown as source. */
export const Formula = memo(function Formula({ tex, display = false }: FormulaProps) {
  const html = typeset(tex, display);
  if (html === undefined) return <code>{tex}</code>;
  return createElement(display ? 'p' : 'span', { dangerouslySetInnerHTML: { __html: html } });
});

function typeset(tex: string, display: boolean): string | undefined {
  try {
    return renderLatex(tex, display);
  } catch {
    return undefined;
  }
}
