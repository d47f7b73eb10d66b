import { describe, expect, it } from 'vitest';
import { extractBlocks, extractText, mapChatFileEntry, toMillis } from './records.ts';

const text = (value: string) => ({ type: 'text', text: value });

describe('extractBlocks', () => {
  it.each<[string, unknown, object[]]>([
    ['an empty text', '', []],
    ['a whitespace-only record', { text: '  ' }, []],
    ['text with surrounding whitespace', ' a ', [text(' a ')]],
    ['the parts of a record', { parts: ['a', { type: 'output_text', text: 'b' }] }, [text('a'), text('b')]],
    ['reasoning', [{ type: 'Reasoning', text: 'hm' }], [{ type: 'thinking', text: 'hm' }]],
    [
      'tool calls in every spelling',
      [
        { type: 'tool_call', name: 'a', arguments: '{"x":1}' },
        { type: 'Tool-Call', tool_name: 'b', input: '{broken' },
        { type: 'toolUse', display_name: ' C ' },
      ],
      [
        { type: 'tool_use', toolName: 'a', toolInput: { x: 1 } },
        { type: 'tool_use', toolName: 'b', toolInput: '{broken' },
        { type: 'tool_use', toolName: 'tool', toolInput: {}, displayName: 'C' },
      ],
    ],
    [
      'an object tool result',
      [{ type: 'tool_result', content: { a: 'x'.repeat(600) } }],
      [{ type: 'tool_result', toolOutput: `{"a":"${'x'.repeat(494)}` }],
    ],
    ['only images with a URL', [{ type: 'image' }, { type: 'image', url: 'u' }], [{ type: 'image', url: 'u' }]],
    ['no blocks from unknown types, numbers and null', [{ type: 'video' }, 5, null, { text: 'a' }], []],
  ])('reads %s', (_case, content, blocks) => {
    expect(extractBlocks(content)).toEqual(blocks);
  });
});

it.each<[unknown, string]>([
  ['a', 'a'],
  [['a', { type: 'text', text: 'b', content: 'x' }, { text: 'c', content: 'd' }, 7], 'abd'],
  [{ content: 'a', message: 'b' }, 'a'],
  [{ blocks: [{ type: 'text', text: 'a' }] }, 'a'],
  [null, ''],
])('extracts the text of %j', (content, expected) => {
  expect(extractText(content)).toBe(expected);
});

it.each<[object, object | undefined]>([
  [{ path: '/a/b.txt' }, { url: '/a/b.txt' }],
  [
    { path: '/a', download_url: 'https://x' },
    { url: '/a', sourceUrl: 'https://x' },
  ],
  [
    { name: ' ', url: 'https://x', mime_type: 'm' },
    { url: 'https://x', mimeType: 'm' },
  ],
  [{ name: ' ', artifact_id: '1' }, undefined],
])('maps the file %j', (entry, block) => {
  expect(mapChatFileEntry(entry)).toEqual(block && { type: 'file', ...block });
});

it.each<[unknown, number | undefined]>([
  [1_700_000_000.5, 1_700_000_000_500],
  [1_700_000_000_500, 1_700_000_000_500],
  ['1700000000', 1_700_000_000_000],
  ['2023-11-14T22:13:20Z', 1_700_000_000_000],
  ['soon', undefined],
  [null, undefined],
])('parses the time %j', (value, millis) => {
  expect(toMillis(value)).toBe(millis);
});
