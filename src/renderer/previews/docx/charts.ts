import { strToU8 } from 'fflate';
import { isRelationship, openOfficeArchive, readArchiveText, readRelationships } from '#shared/files/office-archive';
import { parseChart } from '#shared/workbook/drawings/chart';
import { findOmittedChartParts } from '#shared/workbook/drawings/omitted-chart-parts';
import { parseThemePalette } from '#shared/workbook/theme';
import { chartSvg } from '../sheet/chart/chart-svg.tsx';
import { diagramSvg } from './diagrams.ts';
import { parseXml, pictureElement } from './pictures.ts';
import { findCharts } from './skipped-content.ts';

const CONTENT_TYPES_PART = '[Content_Types].xml';
const IMAGE_TYPE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/image';
const PICTURE_URI = 'http://schemas.openxmlformats.org/drawingml/2006/picture';
const EMU_PER_PIXEL = 9525;
const ANCHOR = { fromColumn: 1, fromRow: 1, fromColumnOffset: 0, fromRowOffset: 0 };

/**
 * The renderer draws no charts, so they become pictures. Changes `xml`, the part at `path`, and returns the other parts
 * to write. A chart that can't be drawn is left as it is.
 */
export function drawCharts(
  xml: Document,
  path: string,
  document: Uint8Array,
  onOmitted: (name: string) => void,
): Record<string, Uint8Array> {
  const archive = openOfficeArchive(document);
  const relationships = readRelationships(archive, path);
  const theme = relationships.find((part) => isRelationship(part, 'theme'));
  const palette = parseThemePalette({ themeXml: theme && readArchiveText(archive, theme.target) });
  const pictures = new Map<string, string>();

  for (const drawing of findCharts(xml)) {
    const data = drawing.getElementsByTagName('a:graphicData')[0]!;
    const extent = drawing.getElementsByTagName('wp:extent')[0];
    const [cx, cy] = ['cx', 'cy'].map((name) => Number(extent?.getAttribute(name)) || 0) as [number, number];
    const read = (id: string | null | undefined) => {
      const part = relationships.find((each) => each.id === id);
      return part && readArchiveText(archive, part.target);
    };
    const content = data.firstElementChild;
    const chartXml = read(content?.getAttribute('r:id'));
    // A diagram's data names the part with its shapes as they were last drawn.
    const shapesId = /dataModelExt [^>]*relId="([^"]*)"/.exec(read(content?.getAttribute('r:dm')) ?? '')?.[1];
    const shapesXml = read(shapesId);
    if (!(chartXml || shapesXml) || !(cx > 0 && cy > 0)) continue;
    const name = `zarn-chart-${pictures.size + 1}`;
    const size = { width: cx / EMU_PER_PIXEL, height: cy / EMU_PER_PIXEL };
    try {
      const svg = chartXml
        ? chartSvg({ id: name, anchor: ANCHOR, ...parseChart(chartXml, palette) }, size)
        : diagramSvg(parseXml(shapesXml!), palette, size);
      pictures.set(name, svg);
      findOmittedChartParts(chartXml ?? '').forEach(onOmitted);
    } catch {
      continue;
    }
    data.setAttribute('uri', PICTURE_URI);
    data.replaceChildren(pictureElement(xml, name, cx, cy));
  }
  if (pictures.size === 0) return {};

  const relationshipsPart = path.replace(/[^/]*$/, '_rels/$&.rels');
  const media = [...pictures].map(
    ([name, svg]) => [path.replace(/[^/]*$/, `media/${name}.svg`), strToU8(svg)] as const,
  );
  const links = [...pictures.keys()].map((name) => ({ Id: name, Type: IMAGE_TYPE, Target: `media/${name}.svg` }));
  const type = { Extension: 'svg', ContentType: 'image/svg+xml' };
  return {
    ...Object.fromEntries(media),
    [relationshipsPart]: withEntries(readArchiveText(archive, relationshipsPart)!, 'Relationship', links),
    [CONTENT_TYPES_PART]: withEntries(readArchiveText(archive, CONTENT_TYPES_PART)!, 'Default', [type]),
  };
}

/** Appends elements to a part that is a list. */
function withEntries(part: string, element: string, entries: Record<string, string>[]): Uint8Array {
  const xml = parseXml(part);
  for (const attributes of entries) {
    const entry = xml.createElementNS(xml.documentElement.namespaceURI, element);
    for (const [name, value] of Object.entries(attributes)) entry.setAttribute(name, value);
    xml.documentElement.append(entry);
  }
  return strToU8(new XMLSerializer().serializeToString(xml));
}
