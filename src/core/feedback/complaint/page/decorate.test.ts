/*
 * Checks how a complaint's submit body is rewritten: the first table varies the description,
 * metadata and URL, and the second the type of the body. An expected value of undefined means that
 * the request must be left as it is.
 */
import { expect, test } from 'vitest';
import { decorateComplainSubmitBody } from './decorate.ts';

const SUBMIT = 'https://complaints.example/api/v2/h5/complaints/submit?from=app';
const META = { uid: ' 42 ', descPrefix: '【PelvoDevu】' };
/**
 * The uid in `META` is padded with spaces, so this also checks trimming. The head is 20 characters
 * long, which leaves room for 492 of the 600 emoji in the truncation case.
 */
const HEAD = '【PelvoDevu】(UID: 42)';

test.each([
  ['a description', SUBMIT, { complainDesc: '有错' }, META, `${HEAD}有错`],
  ['no description', SUBMIT, { reason: 1 }, META, HEAD],
  ['no signed-in user', SUBMIT, { complainDesc: '有错' }, { ...META, uid: '' }, '【PelvoDevu】有错'],
  ['no metadata', SUBMIT, { complainDesc: '有错' }, {}, '【PelvoDevu】有错'],
  [
    'a long description, truncated at a code point boundary',
    SUBMIT,
    { complainDesc: '😀'.repeat(600) },
    META,
    HEAD + '😀'.repeat(512 - HEAD.length),
  ],
  ['an already prefixed description', SUBMIT, { complainDesc: `${HEAD}有错` }, META, undefined],
  ['an empty prefix', SUBMIT, { complainDesc: '有错' }, { descPrefix: '' }, undefined],
  ['another request', 'https://complaints.example/api/v2/h5/reasons', { complainDesc: '有错' }, META, undefined],
])('%s', (_what, url, body, meta, expected) => {
  const decorated = decorateComplainSubmitBody(url, JSON.stringify(body), meta);
  expect(decorated?.complainDesc).toBe(expected);
  // The other fields of the body must survive the rewrite.
  if (decorated) expect(JSON.parse(decorated.body)).toEqual({ ...body, complainDesc: expected });
});

test.each(['complainDesc=1', '[1]', 'null', new Blob(['{}']), undefined])(
  'leaves a body that is not a JSON object unchanged: %s',
  (body) => {
    expect(decorateComplainSubmitBody(SUBMIT, body, META)).toBeUndefined();
  },
);
