import { expect, test } from 'vitest';
import { numberLists } from './text-flow.ts';

test('a numbered list goes on until another paragraph of its level, also if each paragraph names its start', () => {
  const item = (level: number, start: string, text = 'x') =>
    `<a:p><a:pPr lvl="${level}"><a:buAutoNum type="arabicPeriod"${start}/></a:pPr><a:r><a:t>${text}</a:t></a:r></a:p>`;
  const first = ' startAt="1"';
  const blank = '<a:p><a:endParaRPr/></a:p>';
  const nested = item(1, '') + item(1, '');
  const list = item(0, first) + item(0, first) + blank + nested + item(0, first) + nested;
  const numbered = numberLists(`${list}<a:p><a:r><a:t>x</a:t></a:r></a:p>${item(0, first)}${item(0, ' startAt="5"')}`);
  const numbers = Array.from(numbered.matchAll(/startAt="(\d+)"/g), ([, number]) => Number(number));
  expect(numbers).toEqual([1, 2, 1, 2, 3, 1, 2, 1, 5]);
});
