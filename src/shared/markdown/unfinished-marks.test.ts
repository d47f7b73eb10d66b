import { expect, test } from 'vitest';
import { withClosedMarks } from './unfinished-marks.ts';

test.each([
  ['先 *', '先 '],
  ['先 **', '先'],
  ['先 **做', '先 **做**'],
  ['先 **做 ', '先 **做**'],
  ['先 **做*', '先 **做**'],
  ['先 **做**', '先 **做**'],
  ['用 `', '用'],
  ['用 `a**b', '用 `a**b`'],
  ['用 `a**b` 和', '用 `a**b` 和'],
  ['2**10\n后文', '2**10\n后文'],
  ['见 [季报](https://a.exa', '见 季报'],
  ['见 [季报](C:\\wang wu\\季', '见 季报'],
  ['见 [季报](https://a.example)', '见 [季报](https://a.example)'],
  ['如下：\n| 名称 | 数', '如下：'],
  ['| 名称 | 数量 |\n| --', ''],
  ['|x| 是绝对值', '|x| 是绝对值'],
])('%s', (words, closed) => {
  expect(withClosedMarks(words)).toBe(closed);
});
