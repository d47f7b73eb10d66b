/*
 * Prepares the diagrams of a presentation before they are drawn, by changing the maps for drawings
 * and slide relationships in place. A first pass over the stored drawings corrects text colours
 * and gives picture ids a prefix, and gathers the matching picture links by drawing name. The pass
 * over the slides depends on that: it copies those links into each slide's relationships. Where a
 * slide has no stored shapes, it builds a drawing from the diagram's data, sized to the frame in
 * the slide.
 */
import type { PptxFiles } from '@aiden0z/pptx-renderer';
import { strFromU8, unzipSync } from 'fflate';
import { streamXml } from '#shared/files/xml-stream';

const OFFICE = 'http://schemas.microsoft.com/office/2007/relationships';
const NAMESPACES =
  'xmlns:dsp="http://schemas.microsoft.com/office/drawing/2008/diagram" xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"';
const LIGHT_FILL = /<a:solidFill>\s*<a:schemeClr val="lt1"/;
const LIGHT_TEXT = /(<a:fontRef\b[^>]*>\s*<a:schemeClr val=")lt1"/;
const IMAGE = /<Relationship\b(?=[^>]*\sType="[^"]*\/image")(?![^>]*\sTargetMode="External")[^>]*>/g;
const EMU_PER_POINT = 12_700;

/** The renderer draws the shapes that are stored for a diagram. Completes them, or lists the texts if there are none. */
export function completeDiagrams(files: PptxFiles, buffer: ArrayBuffer): void {
  const { diagramDrawings: parts, slides, slideRels } = files;
  if (parts.size === 0) return;
  const targets = unzipSync(new Uint8Array(buffer), {
    filter: ({ name }) => name.startsWith('ppt/diagrams/_rels/drawing'),
  });
  const pictures = new Map<string, string>();
  for (const [path, xml] of parts) {
    const name = path.split('/').at(-1)!;
    // The same map also holds the data parts, which must stay unchanged for the second loop.
    if (!name.startsWith('drawing')) continue;
    // The renderer looks the pictures up among those of the slide.
    parts.set(path, withDarkText(xml).replace(/(?<=\sr:embed=")/g, `${name}-`));
    const list = strFromU8(targets[`ppt/diagrams/_rels/${name}.rels`] ?? new Uint8Array()).match(IMAGE) ?? [];
    // The prefix must equal the one given to r:embed above: "rId2" in drawing1.xml becomes
    // "drawing1.xml-rId2" in both places, so it can't clash with an "rId2" of the slide.
    pictures.set(name, list.map((link) => link.replace(/(?<=\sId=")/, `${name}-`)).join(''));
  }
  for (const [path, rels] of slideRels) {
    const names = Array.from(rels.matchAll(/\/(drawing[^"/]*\.xml)"/g), ([, name]) => name!);
    let added = names.map((name) => pictures.get(name) ?? '').join('');
    const slide = slides.get(path.replace('_rels/', '').replace('.rels', '')) ?? '';
    for (const [, number] of rels.matchAll(/\/diagrams\/data(\d*)\.xml"/g)) {
      const name = `drawing${number}.xml`;
      const data = parts.get(`ppt/diagrams/data${number}.xml`);
      // The space after "<dsp:sp" matters: boxes from listTexts begin with "<dsp:sp>" and don't
      // count as stored shapes, so a second diagram on the slide still gets its list.
      if (!data || names.some((each) => parts.get(`ppt/diagrams/${each}`)?.includes('<dsp:sp '))) continue;
      parts.set(`ppt/diagrams/${name}`, listTexts(data, frameSize(slide, rels, `data${number}.xml`)));
      const type = `${OFFICE}/diagramDrawing`;
      if (!names.includes(name)) added += `<Relationship Id="${name}" Type="${type}" Target="../diagrams/${name}"/>`;
    }
    if (added) slideRels.set(path, rels.replace('</Relationships>', `${added}</Relationships>`));
  }
}

/** Some diagrams name white text for white shapes, which office programs replace by the colour of their layout. */
function withDarkText(drawing: string): string {
  // Each piece holds one shape at most. Only what precedes its outline is tested, as a light
  // outline is no light fill.
  return drawing
    .split('</dsp:sp>')
    .map((shape) => (LIGHT_FILL.test(shape.split('<a:ln')[0]!) ? shape.replace(LIGHT_TEXT, '$1dk1"') : shape))
    .join('</dsp:sp>');
}

/** Returns the size of the diagram in a slide, in EMU. */
function frameSize(slide: string, rels: string, dataName: string): { width: number; height: number } {
  const link = rels.match(/<Relationship\b[^>]*>/g)?.find((each) => each.includes(`/${dataName}"`));
  const id = /\sId="([^"]*)"/.exec(link ?? '')?.[1];
  const frame = slide.split('<p:graphicFrame').find((each) => each.includes(`r:dm="${id}"`));
  // If no frame is found, both sizes fall back to 1.
  const [, width = 1, height = 1] = /<a:ext cx="(\d+)" cy="(\d+)"/.exec(frame ?? '') ?? [];
  return { width: Number(width), height: Number(height) };
}

/** Returns a diagram with a box for each text, in their order and indented by their level. */
export function listTexts(data: string, { width, height }: { width: number; height: number }): string {
  const texts = new Map<string, string>();
  const children = new Map<string, { id: string; order: number }[]>();
  let root = '';
  let point = '';
  streamXml(data, {
    // A connection without a type gets "node" here, which is why that counts beside "parOf" below.
    open(name, { modelId = '', type = 'node', srcId = '', destId = '', srcOrd }) {
      if (name === 'pt') {
        point = modelId;
        if (type === 'doc') root = modelId;
      } else if (name === 'cxn' && ['node', 'parOf'].includes(type)) {
        children.set(srcId, [...(children.get(srcId) ?? []), { id: destId, order: Number(srcOrd) }]);
      }
    },
    close(name, text) {
      if (name === 't' && text.trim()) texts.set(point, (texts.get(point) ?? '') + text);
    },
  });
  const rows: { text: string; level: number }[] = [];
  const seen = new Set<string>();
  const visit = (parent: string, level: number) => {
    for (const { id } of (children.get(parent) ?? []).toSorted((a, b) => a.order - b.order)) {
      // Connections that form a circle would otherwise recurse without end.
      if (seen.has(id)) continue;
      seen.add(id);
      const text = texts.get(id);
      if (text) rows.push({ text, level });
      // Children are visited even if their parent has no text, and are still indented one level
      // further.
      visit(id, level + 1);
    }
  };
  visit(root, 0);

  const step = Math.floor(height / Math.max(1, rows.length));
  // Font sizes are in hundredths of a point, so the text takes 40% of a row: 508,000 EMU are 40
  // points, which gives 1600, or 16 points. The limits are 6 and 24 points.
  const size = Math.max(600, Math.min(2400, Math.round((step / EMU_PER_POINT) * 40)));
  const shapes = rows.map(({ text, level }, index) => {
    // From the fifth level on the indent stays the same, so a box keeps at least 7/12 of the
    // width.
    const indent = Math.min(level, 5) * Math.floor(width / 12);
    const place = `<a:off x="${indent}" y="${index * step}"/><a:ext cx="${width - indent}" cy="${Math.floor(step * 0.9)}"/>`;
    const fill = (color: string) => `<a:solidFill><a:schemeClr val="${color}"/></a:solidFill>`;
    // The ampersand goes first, or the one in "&lt;" would be escaped again.
    const escaped = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
    return `<dsp:sp><dsp:nvSpPr><dsp:cNvPr id="${index + 1}" name=""/></dsp:nvSpPr><dsp:spPr><a:xfrm>${place}</a:xfrm><a:prstGeom prst="rect"/>${fill('accent1')}</dsp:spPr><dsp:txBody><a:bodyPr anchor="ctr"/><a:p><a:r><a:rPr sz="${size}">${fill('lt1')}</a:rPr><a:t>${escaped}</a:t></a:r></a:p></dsp:txBody></dsp:sp>`;
  });
  return `<dsp:drawing ${NAMESPACES}><dsp:spTree>${shapes.join('')}</dsp:spTree></dsp:drawing>`;
}
