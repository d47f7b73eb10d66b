import 'katex/dist/katex.min.css';
import katex from 'katex';

/** Returns the formula's markup. Throws on invalid TeX. */
export function renderLatex(tex: string, display: boolean): string {
  return katex.renderToString(tex, { displayMode: display, throwOnError: true, trust: false, strict: false });
}
