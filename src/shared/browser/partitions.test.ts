import { expect, test } from 'vitest';
import { browserWebviewPartitionKey } from './partitions.ts';

test.each([
  [' ', 'browser'],
  ['a', 'browser-e40c292cf89c5d48'],
  [' abc ', 'browser-1a47e90b823ec10f'],
])('the conversation "%s" uses the partition %s', (conversation, key) => {
  expect(browserWebviewPartitionKey(conversation)).toBe(key);
});
