/*
 * Checks the pure text functions: parsing answers, removing leftover context, shortening
 * transcripts and reading model replies. Tables pair an input with its expected result, and they
 * cover the untidy forms that models produce. No model or service is involved.
 */
import { expect, test } from 'vitest';
import { extractPolishedText, parseCronNames, parseStringList, parseTitle, parseTitleSuggestions } from './parsers.ts';
import { aggregateSse, extractJsonBodyText } from './transport.ts';
import { stripResidualContext, truncateTurns } from './visible-text.ts';

// The limit is a width, not a count of characters: 24 Chinese characters fit, while the last title
// keeps 45 Latin letters and spaces and ends at a whole word.
test.each([
  ['好的：<title> 《季度总结》 </title>', '季度总结'],
  ['“《甲》与《乙》”', '甲与乙'],
  ['```text\n周报\n整理\n```', '周报 整理'],
  ['长'.repeat(30), `${'长'.repeat(24)}…`],
  ['European Sales Report Analysis', 'European Sales Report Analysis'],
  ['European Sales Report Analysis for the Second Quarter', 'European Sales Report Analysis for the Second…'],
])('the title of %j', (answer, title) => expect(parseTitle(answer)).toBe(title));

// The bare `3` is dropped as leftover numbering in the first case, and as a value that is no
// string in the second.
test.each([
  ['1. 甲\n2、乙\n3', ['甲', '乙']],
  ['```json\n["甲", " ", 3]\n```', ['甲']],
  ['"甲；乙"', ['甲；乙']],
  ['甲；乙', ['甲', '乙']],
])('the list in %j', (answer, items) => expect(parseStringList(answer)).toEqual(items));

// The cut suggestion has no ellipsis, unlike a cut title. When the schedule filter leaves no name,
// the parser throws instead of returning an empty list.
test('suggestions are cut and limited to three, and names with a schedule are dropped', () => {
  expect(parseTitleSuggestions(`${'长'.repeat(30)};乙;丙;丁`)).toEqual(['长'.repeat(24), '乙', '丙']);
  expect(() => parseCronNames('每天喝水\n每周总结')).toThrow('任务名建议解析为空');
  expect(() => parseTitle('<title></title>')).toThrow('标题输出为空');
});

test.each([
  ['说明<polished_text>\n甲\n</polished_text>', '甲'],
  ['思考\n以下是润色后的文字：\n甲', '甲'],
  ['<polished_text></polished_text>', ''],
  [' 甲\n乙 ', '甲\n乙'],
])('the polished text of %j', (answer, text) => expect(extractPolishedText(answer)).toBe(text));

// In the first case a brace and an escaped quote inside a string must not end the object early.
// The other two stay whole: a JSON object that belongs to the user's text, and one that never
// closes.
test.each([
  ['/skill a /skill b {"timestamp":"}\\"}","x":{}} 正文', '正文'],
  ['{"name":"数据"} 正文', '{"name":"数据"} 正文'],
  ['{"files": 没有结束', '{"files": 没有结束'],
])('the residual context of %j', (text, rest) => expect(stripResidualContext(text)).toBe(rest));

test('megabytes of pasted JSON are scanned within the test timeout', () => {
  const pasted = JSON.stringify({ rows: Array.from({ length: 300_000 }, (_, id) => ({ id })) });
  // Compared outside `expect`, so that a failure reports a boolean and not megabytes of text.
  expect(stripResidualContext(pasted) === pasted).toBe(true);
});

// The blank turn is missing from the result, the five-character turn is cut to three plus an
// ellipsis, and the two oldest turns are left out.
test('a transcript keeps its newest turns', () => {
  const turns = ['一', '二二', ' ', '三三三三三', '四'].map((text) => ({ role: 'user' as const, text }));
  expect(truncateTurns(turns, { maxTurns: 3, perTurn: 3, total: 5 }).map(({ text }) => text)).toEqual([
    '三三三…',
    '四',
  ]);
});

test('replies are read as an event stream or as one JSON body', () => {
  const frame = (value: object) => `data: ${JSON.stringify(value)}\r\n\r\n`;
  const start =
    frame({ choices: [{ delta: { content: '甲' } }] }) + frame({ choices: [{ message: { content: '乙' } }] });
  // Pieces from `delta` and from `message` are joined in order, and frames after `[DONE]` are
  // ignored.
  expect(aggregateSse(`${start}data: [DONE]\n${start}`)).toEqual({ text: '甲乙' });
  // An error frame doesn't discard the text that came before it, and one without a message gets a
  // default text.
  expect(aggregateSse(start + frame({ error: {} }))).toEqual({ text: '甲乙', error: '上游返回错误帧' });
  expect(aggregateSse(start + frame({ choices: [{ finish_reason: 'length' }] })).isCut).toBe(true);
  expect(extractJsonBodyText('{"error":{"message":"限流"}}')?.error).toBe('限流');
  // An event stream is not one JSON body, so this reader gives undefined instead of an error.
  expect(extractJsonBodyText(start)).toBeUndefined();
});
