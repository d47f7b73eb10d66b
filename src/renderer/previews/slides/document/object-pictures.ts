import type { PptxFiles } from '@aiden0z/pptx-renderer';
import { strFromU8, unzipSync } from 'fflate';

const IMAGE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/image';
const OBJECT = /(<p:oleObj\b[^>]*\bspid="([^"]+)"[^>]*>)((?:(?!<\/p:oleObj>)[^])*)(?=<\/p:oleObj>)/g;
const EMPTY_OBJECT = /(<p:oleObj\b[^>]*)\/>/g;

const fileName = (path: string) => path.split('/').at(-1)!;

/** Buttons, check boxes and the like are drawn as the pictures that stand in for them. */
export function showControls(files: PptxFiles): void {
  for (const [path, xml] of files.slides) {
    const controls = /<p:controls>[^]*<\/p:controls>/.exec(xml)?.[0];
    const pictures = controls?.match(/<p:pic>[^]*?<\/p:pic>/g);
    if (pictures)
      files.slides.set(
        path,
        xml.replace('</p:spTree>', () => `${pictures.join('')}</p:spTree>`),
      );
  }
}

/**
 * Older programs store the picture of an embedded object only in a drawing of the old format, which the renderer doesn't
 * read. Adds it to the object, where later programs have it.
 */
export function addObjectPictures(files: PptxFiles, buffer: ArrayBuffer): void {
  if (![...files.slides.values()].some((xml) => xml.includes('<p:oleObj'))) return;
  const drawings = unzipSync(new Uint8Array(buffer), { filter: ({ name }) => /^ppt\/drawings\/.*\.vml/.test(name) });
  const readText = (path: string) => (drawings[path] ? strFromU8(drawings[path]) : '');

  for (const [path, xml] of files.slides) {
    const relsPath = [...files.slideRels.keys()].find((key) => fileName(key).startsWith(fileName(path)));
    const rels = relsPath && files.slideRels.get(relsPath);
    const drawing = /vmlDrawing[^"/]*\.vml/.exec(rels || '')?.[0];
    if (!rels || !drawing) continue;
    const shapes = readText(`ppt/drawings/${drawing}`);
    const targets = readText(`ppt/drawings/_rels/${drawing}.rels`);
    const added: string[] = [];
    const slide = xml
      .replace(EMPTY_OBJECT, '$1></p:oleObj>')
      .replace(OBJECT, (whole, start: string, id: string, rest: string) => {
        if (rest.includes('<p:pic')) return whole;
        const shape = shapes.split('<v:shape ').find((part) => part.includes(`id="${id}"`));
        const picture = /<v:imagedata\b[^>]*\bo:relid="([^"]+)"/.exec(shape ?? '')?.[1];
        const link = targets.match(/<Relationship\b[^>]*>/g)?.find((each) => each.includes(`Id="${picture}"`));
        const target = /\bTarget="([^"]+)"/.exec(link ?? '')?.[1];
        if (!target || /TargetMode="External"/i.test(link!)) return whole;
        const name = `zarnObject${added.length + 1}`;
        added.push(`<Relationship Id="${name}" Type="${IMAGE}" Target="${target}"/>`);
        return `${start}${rest}<p:pic><p:blipFill><a:blip r:embed="${name}"/><a:stretch><a:fillRect/></a:stretch></p:blipFill><p:spPr/></p:pic>`;
      });
    if (added.length === 0) continue;
    files.slides.set(path, slide);
    files.slideRels.set(relsPath, rels.replace('</Relationships>', `${added.join('')}</Relationships>`));
  }
}
