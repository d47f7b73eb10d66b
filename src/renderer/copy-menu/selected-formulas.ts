/**
 * Replaces the selected formulas by their TeX source, because their markup would be copied as scattered characters.
 * Returns a function that puts them back.
 */
export function showTexOfSelection(): () => void {
  const selection = getSelection();
  if (!selection || selection.isCollapsed) return () => undefined;
  const range = selection.getRangeAt(0);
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

export function selectedText(): string {
  const restore = showTexOfSelection();
  const text = String(getSelection() ?? '');
  restore();
  return text;
}
