import { selectedRange } from '../ui/selected-range.ts';

/**
 * Call it when the user copies. The browser then copies the selection as it is drawn, which a document can't use as it
 * is: it would get the light text of the dark theme, and formulas as scattered characters.
 */
export function prepareSelection(): void {
  const range = selectedRange();
  if (!range) return;
  const { body } = document;
  const restoreFormulas = showTex(range);
  // Not on the root element, whose theme others watch.
  body.dataset.theme = 'light';
  // After the copy, and before the window is drawn again.
  requestAnimationFrame(() => {
    delete body.dataset.theme;
    restoreFormulas();
  });
}

/** Replaces the selected formulas by their TeX source. Returns a function that puts them back. */
function showTex(range: Range): () => void {
  const formulas = Array.from(document.querySelectorAll('.katex')).flatMap((formula) => {
    const tex = range.intersectsNode(formula) && formula.querySelector('annotation')?.textContent;
    return tex ? { formula, tex, nodes: Array.from(formula.childNodes) } : [];
  });
  for (const { formula, tex } of formulas) {
    // A selection that ends inside a formula would otherwise lose it.
    if (formula.contains(range.startContainer)) range.setStartBefore(formula);
    if (formula.contains(range.endContainer)) range.setEndAfter(formula);
    const mark = formula.closest('.katex-display') ? '$$' : '$';
    formula.replaceChildren(mark + tex + mark);
  }
  return () => {
    for (const { formula, nodes } of formulas) formula.replaceChildren(...nodes);
  };
}
