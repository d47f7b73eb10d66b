import { strToU8, unzipSync, zipSync } from 'fflate';
import { parse } from 'pptxtojson';
import { expect, test } from 'vitest';
import { EditableArchive } from '#shared/files/editable-archive';
import { listSlideEntries, readSlideSizeEmu } from '#shared/slides/patch/package';
import { readSlideAnimations } from '#shared/slides/patch/timing';
import { deckBytes } from '#shared/slides/testing/deck';
import { fuzz } from '#shared/testing/fuzz';
import { mutatedPackage } from '#shared/testing/mutate';
import { simplifyForParser } from './parser-copy.ts';
import { readPictureEffects } from './picture-effects.ts';
import { readSlideShapes } from './slide-shapes.ts';

const link = (kind: string, target: string) =>
  `<Relationship Id="${kind}" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/${kind}" Target="${target}"/>`;
const links = (...entries: string[]) => strToU8(`<Relationships>${entries.join('')}</Relationships>`);
const empty = (root: string) => strToU8(`<p:${root}><p:cSld><p:spTree><p:grpSpPr/></p:spTree></p:cSld></p:${root}>`);
const toLayout = links(
  link('slideLayout', '../slideLayouts/slideLayout1.xml'),
  link('image', '../media/image1.png').replace('"image"', '"r1"'),
);

const complete = (xml: string) => xml.replace(/<\/p:nv(Pic|CxnSp|GrpSp|GraphicFrame)Pr>/g, '<p:nvPr/>$&');

const deck = zipSync({
  ...unzipSync(deckBytes({ 'ppt/slides/slide1.xml': complete, 'ppt/slides/slide2.xml': complete })),
  'ppt/slides/_rels/slide1.xml.rels': toLayout,
  'ppt/slides/_rels/slide2.xml.rels': toLayout,
  'ppt/slideLayouts/slideLayout1.xml': empty('sldLayout'),
  'ppt/slideLayouts/_rels/slideLayout1.xml.rels': links(link('slideMaster', '../slideMasters/slideMaster1.xml')),
  'ppt/slideMasters/slideMaster1.xml': empty('sldMaster'),
  'ppt/slideMasters/_rels/slideMaster1.xml.rels': links(link('theme', '../theme/theme1.xml')),
});

/** The steps of `parsePresentation` that need no DOM. */
async function read(bytes: Uint8Array) {
  const archive = new EditableArchive(bytes);
  const paths = listSlideEntries(archive).map(({ path }) => path);
  for (const xml of paths.map((path) => archive.read(path) ?? '')) {
    readSlideShapes(xml);
    readSlideAnimations(xml);
    readPictureEffects(xml, readSlideSizeEmu(archive)?.cx ?? 1);
  }
  simplifyForParser(archive, paths);
  return parse(archive.toBytes(0).buffer);
}

test('the sample is read', async () => expect((await read(deck)).slides[0]!.elements).not.toEqual([]));

// The editor reports any error as a damaged file, so this looks for inputs that take too long.
fuzz('slides', mutatedPackage(deck), read, { runs: 25, refuses: (error) => error instanceof Error });
