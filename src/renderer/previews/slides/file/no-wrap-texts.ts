import { strFromU8, unzipSync } from 'fflate';
import { decodeXmlText } from '#shared/files/xml-text';

const PRESENTATION = 'ppt/presentation.xml';
const RELATIONSHIPS = 'ppt/_rels/presentation.xml.rels';

/** Returns the texts of the shapes that are marked as single-line, as one list per slide. */
export async function extractNoWrapSlideTexts(buffer: ArrayBuffer): Promise<string[][]> {
  const read = (names: Set<string | undefined>) =>
    unzipSync(new Uint8Array(buffer), { filter: ({ name }) => names.has(name) });
  const { [PRESENTATION]: presentation, [RELATIONSHIPS]: relationships } = read(new Set([PRESENTATION, RELATIONSHIPS]));
  if (!presentation || !relationships) return [];

  const entries = strFromU8(relationships).matchAll(/<Relationship\b[^<>]*?\sId="([^"]*)"[^<>]*?\sTarget="([^"]*)"/g);
  const targets = new Map(Array.from(entries, ([, id, target]) => [id, target]));
  const paths = Array.from(strFromU8(presentation).matchAll(/<p:sldId\b[^<>]*?\sr:id="([^"]*)"/g), ([, id]) => {
    const target = targets.get(id);
    return target && `ppt/${target.replace(/^\.\.\//, '').replace(/^\//, '')}`;
  });
  const slides = read(new Set(paths));
  return paths.map((path) => (path && slides[path] ? noWrapTextsOf(strFromU8(slides[path])) : []));
}

function noWrapTextsOf(slide: string): string[] {
  return slide
    .split('</p:sp>')
    .slice(0, -1)
    .map((upToEnd) => upToEnd.slice(upToEnd.search(/<p:sp[\s>]/)))
    .filter((shape) => shape.includes('wrap="none"'))
    .map((shape) => Array.from(shape.matchAll(/<a:t>([^<]*)<\/a:t>/g), ([, run]) => decodeXmlText(run!)))
    .map((runs) => runs.join('').trim())
    .filter(Boolean);
}
