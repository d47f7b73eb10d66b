/*
 * Turns runs with a raised letter into a document and reads them back against cell styles that
 * differ in one respect or another.
 */
import { expect, test } from 'vitest';
import { BASELINES } from '#shared/workbook/grid/records';
import { readRichText, toRichText } from './rich-text.ts';

test('only a new font of the cell changes a text with raised letters', () => {
  const raised = { va: BASELINES.indexOf('superscript') };
  const font = { ff: 'Arial', fs: 11 };
  const { body } = toRichText([{ text: 'm' }, { text: '2', style: raised }], font);
  const opened = readRichText(body!, font);
  expect(opened).toMatchObject({ v: 'm2', runs: [{ text: 'm' }, { text: '2', style: { ...font, ...raised } }] });
  expect(readRichText(body!, { ...font, bg: { rgb: '#ffff00' }, n: { pattern: '0.0' }, ht: 2 })).toEqual(opened);
  // "m" was stored at size 11, so in a cell of size 12 it needs a style of its own.
  expect(readRichText(body!, { ...font, fs: 12 })).not.toEqual(opened);
});
