import { expect, test } from 'vitest';
import { hasOnlyMediaTiming } from './timing.ts';

const VIDEO = '<p:video><p:cMediaNode><p:tgtEl><p:spTgt spid="4"/></p:tgtEl></p:cMediaNode></p:video>';
const effect = (kind: string) => `<p:cTn id="5" presetID="1" presetClass="${kind}"><p:spTgt spid="4"/></p:cTn>`;

test.each([
  ['a video', VIDEO, true],
  ['a video that plays on a click', effect('mediacall') + VIDEO, true],
  ['a video beside a text that appears', effect('entr') + effect('mediacall') + VIDEO, false],
  ['a text that appears', effect('entr'), false],
])('tells the timing of a video from animations: %s', (_, content, isOnlyMedia) => {
  expect(hasOnlyMediaTiming(`<p:sld><p:timing>${content}</p:timing></p:sld>`)).toBe(isOnlyMedia);
});
