/** All lengths are in twentieths of a point. */
const DOCX_PAGE_A4 = { width: '11906', height: '16838' };
const DOCX_MARGIN_DEFAULTS = { top: '1440', bottom: '1440', left: '1800', right: '1800' };

/** Programs round millimetres differently, so a paper may have several widths and heights. */
const PAPERS = {
  a3: [
    [16838, 16839, 16840],
    [23808, 23811, 23814, 23820],
  ],
  a4: [
    [11900, 11904, 11905, 11906, 11907, 11909, 11910],
    [16820, 16834, 16836, 16837, 16838, 16839, 16840],
  ],
  a5: [
    [8390, 8391, 8392],
    [11906, 11907],
  ],
  b4: [
    [14173, 14570, 14572],
    [20013, 20636, 20639],
  ],
  b5: [
    [9978, 9979, 10318, 10319],
    [14173, 14175, 14570, 14571, 14572],
  ],
  kai16: [
    [10431, 10433],
    [14740, 14742],
  ],
  letterAndLegal: [[12240], [15840, 20160]],
  tabloid: [[15840], [24480]],
  executive: [[10440], [15120]],
} satisfies Record<string, [number[], number[]]>;

/** Upright and landscape. */
const DOCX_PAGE_STD = new Set(
  Object.values(PAPERS).flatMap(([widths, heights]) =>
    widths.flatMap((width) => heights.flatMap((height) => [`${width}x${height}`, `${height}x${width}`])),
  ),
);

/** Replaces page sizes and margins that the renderer would lay out badly. */
export function normalizePageSettings(xml: Document): void {
  function set(element: Element, name: string, value: string): void {
    element.setAttributeNS(element.namespaceURI, `w:${name}`, value);
  }

  const body = xml.getElementsByTagName('w:body')[0];
  if (body && body.lastElementChild?.tagName !== 'w:sectPr') {
    // Without page settings, the renderer would make the page as small as its text.
    body.append(xml.createElementNS(body.namespaceURI, 'w:sectPr'));
  }

  const firstPages = new Set<string>();
  for (const section of Array.from(xml.getElementsByTagName('w:sectPr'))) {
    const title = section.getElementsByTagName('w:titlePg')[0];
    for (const kind of ['w:headerReference', 'w:footerReference']) {
      const references = Array.from(section.getElementsByTagName(kind));
      if (references.some((each) => each.getAttribute('w:type') === 'first')) firstPages.add(kind);
      if (!title || firstPages.has(kind)) continue;
      // The renderer would give a first page without a header of its own the usual one, so it gets one without a part.
      const none = section.insertBefore(xml.createElementNS(section.namespaceURI, kind), section.firstChild);
      set(none, 'type', 'first');
    }
    let size = section.getElementsByTagName('w:pgSz')[0];
    if (!DOCX_PAGE_STD.has(`${size?.getAttribute('w:w') ?? ''}x${size?.getAttribute('w:h') ?? ''}`)) {
      size ??= section.insertBefore(xml.createElementNS(section.namespaceURI, 'w:pgSz'), section.firstChild);
      set(size, 'w', DOCX_PAGE_A4.width);
      set(size, 'h', DOCX_PAGE_A4.height);
    }
    const margins =
      section.getElementsByTagName('w:pgMar')[0] ??
      section.appendChild(xml.createElementNS(section.namespaceURI, 'w:pgMar'));
    for (const [side, value] of Object.entries(DOCX_MARGIN_DEFAULTS)) {
      if (!margins.getAttribute(`w:${side}`)) set(margins, side, value);
    }
  }
}
