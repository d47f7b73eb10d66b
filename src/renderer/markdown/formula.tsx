import 'katex/dist/katex.min.css';
import katex from 'katex';
import { memo } from 'react';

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
    return katex.renderToString(tex, { displayMode: display, throwOnError: true, trust: false, strict: false });
  } catch {
    return undefined;
  }
}
