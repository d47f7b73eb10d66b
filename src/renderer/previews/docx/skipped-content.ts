/** The renderer skips these elements together with the text in them. */
const WRAPPERS = ['w:fldSimple', 'w:moveTo', 'w:customXml', 'w:dir', 'w:bdo'];

/** Moves text out of the elements that the renderer doesn't know. Returns whether anything changed. */
export function unwrapText(xml: Document): boolean {
  const all = (name: string) => Array.from(xml.getElementsByTagName(name));
  const wrappers = WRAPPERS.flatMap(all);
  for (const wrapper of wrappers) wrapper.replaceWith(...wrapper.childNodes);

  // Annotated text, such as characters with pinyin, is shown without its annotation.
  const rubies = all('w:ruby');
  for (const ruby of rubies) {
    ruby.replaceWith(...(ruby.getElementsByTagName('w:rubyBase')[0]?.getElementsByTagName('w:t') ?? []));
  }

  // It knows content controls around paragraphs and runs, but not around rows and cells.
  // Outer ones come first, so a nested control has the table or row as its parent when its turn comes.
  let controls = 0;
  for (const control of all('w:sdt')) {
    if (!['w:tbl', 'w:tr'].includes(control.parentElement?.tagName ?? '')) continue;
    controls += 1;
    control.replaceWith(...(control.getElementsByTagName('w:sdtContent')[0]?.childNodes ?? []));
  }
  return wrappers.length + rubies.length + controls > 0;
}

/** The renderer skips the check boxes of a form. Returns whether anything changed. */
export function showCheckBoxes(xml: Document): boolean {
  const boxes = Array.from(xml.getElementsByTagName('w:checkBox'));
  for (const box of boxes) {
    const state = box.getElementsByTagName('w:checked')[0] ?? box.getElementsByTagName('w:default')[0];
    const isChecked = !!state && !['0', 'false'].includes(state.getAttribute('w:val') ?? '');
    const mark = xml.createElementNS(box.namespaceURI, 'w:r');
    mark.appendChild(xml.createElementNS(box.namespaceURI, 'w:t')).textContent = isChecked ? '☒' : '☐';
    box.closest('fldChar')?.parentElement?.before(mark);
  }
  return boxes.length > 0;
}

export function findCharts(xml: Document): Element[] {
  return Array.from(xml.getElementsByTagName('w:drawing')).filter((drawing) =>
    drawing.getElementsByTagName('a:graphicData')[0]?.getAttribute('uri')?.endsWith('/chart'),
  );
}

/** The renderer leaves a gap for a chart, which would look like an empty page. */
export function labelCharts(xml: Document): void {
  for (const chart of findCharts(xml)) {
    const label = xml.createElementNS(chart.namespaceURI, 'w:t');
    label.textContent = '［图表：请用其他应用打开查看］';
    chart.replaceWith(label);
  }
}

/** Word for Mac stores a picture in two formats, and the renderer throws on that. Returns whether anything changed. */
export function chooseFallbackPictures(xml: Document): boolean {
  const choices = xml.querySelectorAll('pic > AlternateContent');
  for (const choice of choices) choice.replaceWith(...(choice.querySelector('Fallback')?.childNodes ?? []));
  return choices.length > 0;
}
