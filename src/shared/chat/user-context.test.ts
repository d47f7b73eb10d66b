import { expect, test } from 'vitest';
import type { ChatBlock } from './chat.ts';
import {
  buildAgentInput,
  composeUserBlocks,
  parseInjectedContext,
  restoreVisibleUserBlocks,
  restoreVisibleUserText,
  type SendContext,
} from './user-context.ts';

const file = { name: '表 </zarn_context>.xlsx', path: 'C:\\文件\\表.xlsx' };

test.each<[string, SendContext, string, object]>([
  ['nothing', {}, '', {}],
  ['skills', { skillNames: ['a', ' ', 'b'] }, '/skill a /skill b ', { skillNames: ['a', 'b'] }],
  ['a skill name containing a space', { skillNames: ['a b'] }, '', { skillNames: ['a b'] }],
  ['an anchor without a matching skill', { skillAnchors: [{ name: 'a', offset: 0 }] }, '', {}],
  [
    'everything',
    { skillNames: ['a'], skillAnchors: [{ name: 'a', offset: 2 }], files: [file], category: ' 写作 ' },
    '/skill a ',
    { skillNames: ['a'], skillAnchors: [{ name: 'a', offset: 2 }], files: [file], category: '写作' },
  ],
])('agent input with %s round-trips', (_, context, prefix, expected) => {
  const text = '第一行\n\n{"第二行": 1}';
  const input = buildAgentInput(text, context);
  expect(input.startsWith(`${prefix}<zarn_context>{"timestamp":"`)).toBe(true);
  expect(parseInjectedContext(input)).toEqual({
    text,
    files: [],
    skillNames: [],
    skillAnchors: [],
    category: '',
    categoryIcon: '',
    ...expected,
  });
  expect(restoreVisibleUserText(input)).toBe(text);
});

test.each([
  ['plain text', '你好', '你好'],
  ['surrounding whitespace', ' 你好\n', '你好'],
  ['a skill prefix', '/skill a 你好', '你好'],
  ['a list of files', '/skill a <local_files>\n- "a.txt": "/w/a.txt"\n</local_files>\n\n你好', '你好'],
  ['a leading workspace note', '<zarn_workspace>/w</zarn_workspace>\n【工作空间】在此工作\n\n你好', '你好'],
  ['a trailing time note', '你好\n\n<zarn_time>9</zarn_time>\n【当前时间】九点\n', '你好'],
  [
    'notes on lines of their own',
    '你好\n【工作空间】当前项目目录是 /w。\n【当前时间】现在是九点。\n再见',
    '你好\n\n\n再见',
  ],
  [
    'a quoted note',
    '为什么写着【工作空间】当前项目目录是 /w？\n请解释',
    '为什么写着【工作空间】当前项目目录是 /w？\n请解释',
  ],
  ['a malformed context', '<zarn_context>{</zarn_context>\n\n你好', '<zarn_context>{</zarn_context>\n\n你好'],
])('restores the user text from a message with %s', (_, stored, visible) => {
  expect(restoreVisibleUserText(stored)).toBe(visible);
});

const text = (value: string): ChatBlock => ({ type: 'text', text: value });
const skill = (name: string): ChatBlock => ({ type: 'skill', name });

test.each<[string, Parameters<typeof composeUserBlocks>, ChatBlock[]]>([
  ['text alone', [''], [text('')]],
  [
    'skills and category before it',
    ['做', { skillNames: ['a'], category: '写作' }],
    [{ type: 'category', name: '写作' }, skill('a'), text('做')],
  ],
  [
    'skills at their anchors',
    [
      '前后',
      {
        skillNames: ['a', 'b'],
        skillAnchors: [
          { name: 'b', offset: 99 },
          { name: 'a', offset: 1 },
        ],
      },
    ],
    [text('前'), skill('a'), text('后'), skill('b')],
  ],
])('a message shows %s', (_, args, blocks) => {
  expect(composeUserBlocks(...args)).toEqual(blocks);
});

test('a stored message shows the files from its context, or its own files if it has no context', () => {
  const own: ChatBlock = { type: 'file', name: '自带', url: '/own' };
  const image: ChatBlock = { type: 'image', url: '/i.png' };
  const input = buildAgentInput('看看', { files: [file], skillNames: ['a'] });
  expect(restoreVisibleUserBlocks([text(input), own, image])).toEqual([
    skill('a'),
    text('看看'),
    { type: 'file', name: file.name, url: file.path },
    image,
  ]);
  expect(restoreVisibleUserBlocks([text('看看'), own])).toEqual([text('看看'), own]);
});
