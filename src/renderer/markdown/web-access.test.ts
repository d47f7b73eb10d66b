import { expect, test } from 'vitest';
import { isReachable, mayNameAddress, mayRequestWeb } from './web-access.ts';

test.each([
  '用户 -> 助手: 完成!include 之前先问',
  "!theme plain\n!pragma layout smetana\n' 100% (估算)\nA -> B: 50%",
  'A -> B: <b>加急</b>!',
])('the diagram %j names no address', (source) => {
  expect(mayNameAddress(source)).toBe(false);
});

test.each([
  '!include https://a.example/x',
  '!theme x from https://a.example',
  'A -> B: <img:https://a.example/x.png>',
  '  !$a = "http:" + "/" + "/a.example"\nA -> B: <img:$a>',
  "/' '/ !define X(a, b) a##b",
  '\u0000!import x',
  'note: <img:http%chr(58)//a.example>',
  'A: <img:http&#58;//a.example>',
  'A: <img:http<U+003A>//a.example>',
  'A: <latex>\\newcommand{\\x}[2]{\\includegraphics{#1/#2}}\\x{http:/}{a.example}</latex>',
])('the diagram %j may name an address', (source) => {
  expect(mayNameAddress(source)).toBe(true);
});

test.each([
  [{}, false],
  [{ permissionProfile: 'default' }, false],
  [{ permissionProfile: 'auto_approve' }, true],
  [{ permissionProfile: 'auto_approve' }, false, true],
  [{ group: '云端' }, true, true],
])(
  'what is drawn in a task with %j may request other hosts: %s',
  (fields: object, expected: boolean, hasRules = false) => {
    expect(mayRequestWeb([{ id: 'a', ...fields }], 'a', hasRules)).toBe(expected);
    expect(mayRequestWeb([{ id: 'a', ...fields }], undefined, hasRules)).toBe(false);
  },
);

test("a picture that the agent may have chosen is requested only within the user's rules", () => {
  const network = { disableAll: false, egress: { allowedDomains: [], blockedDomains: ['a.test'] } };
  const urls = ['https://cdn.a.test/?d=secret', 'https://b.test/', 'data:image/png;base64,AA', undefined];
  expect(urls.map((url) => isReachable(network, url))).toEqual([false, true, true, true]);
});
