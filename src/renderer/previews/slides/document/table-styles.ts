import type { PresentationData } from '@aiden0z/pptx-renderer';

/** The renderer ignores fills that table styles take from the theme, which left white headers on a white slide. */
export function resolveTableFills({ tableStyles }: PresentationData): void {
  const root = tableStyles?.element;
  if (!root) return;
  const create = (name: string, child: Element) => {
    const element = root.ownerDocument.createElementNS(child.namespaceURI, name);
    element.append(child);
    return element;
  };
  for (const reference of root.querySelectorAll('fillRef:not([idx="0"])')) {
    const color = reference.firstElementChild;
    if (color) reference.replaceWith(create('fill', create('solidFill', color)));
  }
}
