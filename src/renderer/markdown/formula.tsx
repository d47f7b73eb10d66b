import { memo } from 'react';
import { renderLatex } from './render-latex.ts';

interface FormulaProps {
  tex: string;
  display: boolean;
}

/** Invalid TeX is shown as source. */
const Formula = memo(function Formula({ tex, display }: FormulaProps) {
  const html = typeset(tex, display);
  return html === undefined ? <code>{tex}</code> : <span dangerouslySetInnerHTML={{ __html: html }} />;
});

export default Formula;

function typeset(tex: string, display: boolean): string | undefined {
  try {
    return renderLatex(tex, display);
  } catch {
    return undefined;
  }
}
