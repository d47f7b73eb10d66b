import { expect, test } from 'vitest';
import { clearAnswerFeedback, readAnswerFeedback, writeAnswerFeedback } from './answer-feedback.ts';
import { acceptFiles, describeUploads, pastedFiles } from './feedback-images.ts';

const png = new File(['1'], 'a.png', { type: 'image/png' });
const pdf = new File(['1'], 'a.pdf', { type: 'application/pdf' });
const pasted = new File(['1'], '', { type: 'image/jpeg' });
const large = new File([new Uint8Array(10 * 1024 * 1024 + 1)], 'b.png', { type: 'image/png' });

test.each([
  [3, [png, png], ['a.png'], '最多添加 4 张图片'],
  [4, [png], [], '最多添加 4 张图片'],
  [0, [pdf, png], ['a.png'], '仅支持图片附件（png/jpg/gif/webp/bmp）'],
  [0, [pdf, large], [], '单张图片不能超过 10MB'],
  [1, [png, pasted], ['a.png', '粘贴图片-3.jpg'], ''],
])('with %i images attached, filters %o', (attached, files, names, refusal) => {
  const result = acceptFiles(files, attached);
  expect([result.accepted.map(({ name }) => name), result.refusal]).toEqual([names, refusal]);
});

const target = { uploadUrl: 'https://a.test/' };
test.each([
  [true, 2, { ...target, attachmentUploadList: [target, target] }, '日志和 2 张图片正在后台上传'],
  [true, 2, { attachmentUploadList: [target, {}] }, '1 张图片正在后台上传，日志和 1 张图片没有上传'],
  [false, 0, {}, ''],
])('tells what becomes of the logs (%s) and %i images', (hasLogs, images, response, text) => {
  expect(describeUploads(hasLogs, images, response)).toBe(text);
});

test.each([
  ['a screenshot', { Files: '' }, 1],
  ['a picture from a web page', { Files: '', 'text/html': '<img>' }, 1],
  ['a file, with its path as text', { Files: '', 'text/plain': '/home/lin/a.png' }, 1],
  ['spreadsheet cells', { Files: '', 'text/html': '<table>', 'text/plain': '1\t2' }, 0],
])('%s is pasted', (_name, data: Record<string, string>, count) => {
  const clipboard = {
    files: [png] as unknown as FileList,
    types: Object.keys(data),
    getData: (type: string) => data[type] ?? '',
  };
  expect(pastedFiles(clipboard)).toHaveLength(count);
});

test.each([
  ['nothing', null, undefined, '{"b":"LIKE"}'],
  ['votes', '{"a":"DISLIKE"}', 'DISLIKE', '{"a":"DISLIKE","b":"LIKE"}'],
  ['a non-object value', '["LIKE"]', undefined, '{"b":"LIKE"}'],
  ['an unknown vote', '{"a":"like"}', undefined, '{"a":"like","b":"LIKE"}'],
  ['invalid JSON', '{"a":', undefined, '{"b":"LIKE"}'],
])('reads and writes votes when the storage holds %s', (_name, stored, vote, after) => {
  let text: string | null = stored;
  const storage = {
    getItem: () => text,
    setItem: (_key: string, value: string) => void (text = value),
    removeItem() {},
  };
  expect(readAnswerFeedback(storage, 'a')).toBe(vote);
  writeAnswerFeedback(storage, 'b', 'LIKE');
  expect(text).toBe(after);
  clearAnswerFeedback(storage, 'b');
  expect(readAnswerFeedback(storage, 'b')).toBeUndefined();
});
