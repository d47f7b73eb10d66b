import 'katex/dist/katex.min.css';
import 'katex/contrib/mhchem';
import katex from 'katex';

/** Returns the formula's markup. Throws on invalid TeX. */
export function renderLatex(tex: string, display: boolean): string {
  // The library rejects the names by which a LaTeX document refers to its equations.
  return katex.renderToString(tex.replace(/\\label\s*\{[^{}]*\}/g, ''), {
    displayMode: display,
    throwOnError: true,
    trust: false,
    strict: false,
  });
}
