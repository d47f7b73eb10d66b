import { decodeXmlText } from '#shared/files/xml-text';

/** Returns the texts of a slide's shapes that are marked as single-line. Takes the slide's XML. */
export function extractNoWrapSlideTexts(slide: string): string[] {
  return slide
    .split('</p:sp>')
    .slice(0, -1)
    .map((upToEnd) => upToEnd.slice(upToEnd.search(/<p:sp[\s>]/)))
    .filter((shape) => shape.includes('wrap="none"'))
    .map((shape) => Array.from(shape.matchAll(/<a:t>([^<]*)<\/a:t>/g), ([, run]) => decodeXmlText(run!)))
    .map((runs) => runs.join('').trim())
    .filter(Boolean);
}
