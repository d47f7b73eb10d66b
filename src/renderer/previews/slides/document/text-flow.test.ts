import { expect, test } from 'vitest';
import { numberLists } from './text-flow.ts';

test('a numbered list goes on until another paragraph of its level, also if each paragraph names its start', () => {
  const item = (level: number, start: string, text = 'x') =>
    `<a:p><a:pPr lvl="${level}"><a:buAutoNum type="arabicPeriod"${start}/></a:pPr><a:r><a:t>${text}</a:t></a:r></a:p>`;
  const first = ' startAt="1"';
  const blank = '<a:p><a:endParaRPr/></a:p>';
  const nested = item(1, '') + item(1, '');
  const list = item(0, first) + item(0, first) + blank + nested + item(0, first) + nested;
  const last = item(0, first) + item(0, ' startAt="5"');
  const body = (paragraphs: string) => `<p:txBody>${paragraphs}</p:txBody>`;
  const numbered = numberLists(body(`${list}<a:p><a:r><a:t>x</a:t></a:r></a:p>${last}`));
  const numbersOf = (xml: string) => Array.from(xml.matchAll(/startAt="(\d+)"/g), ([, number]) => Number(number));
  expect(numbersOf(numbered)).toEqual([1, 2, 1, 2, 3, 1, 2, 1, 5]);

  // A split paragraph leaves two with the same number.
  const [, second] = numbered.match(/<a:p>.*?<\/a:p>/g)!;
  expect(numbersOf(numberLists(numbered.replace(second!, second! + second!)))).toEqual([1, 2, 3, 1, 2, 4, 1, 2, 1, 5]);
  expect(numbersOf(numberLists(numbered.replace(second!, '')))).toEqual([1, 1, 2, 2, 1, 2, 1, 5]);
});
