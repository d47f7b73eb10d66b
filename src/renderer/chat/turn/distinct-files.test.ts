import { expect, test } from 'vitest';
import type { FileBlock } from '#shared/chat/chat';
import { distinctFiles } from './distinct-files.ts';

test.each<[string, Partial<FileBlock>[], number]>([
  [
    'a numbered copy',
    [
      { name: 'a.md', url: '/x/a.md', fileId: '1' },
      { name: 'A.md', url: '/x/a (1).md', fileId: '2' },
    ],
    1,
  ],
  [
    'the same name in two folders',
    [
      { name: 'a.md', url: '/x/a.md' },
      { name: 'a.md', url: '/y/a.md' },
    ],
    2,
  ],
  [
    'one artifact at two paths',
    [
      { url: '/x/a.md', artifactId: 'A' },
      { url: '/y/b.md', artifactId: 'a' },
    ],
    1,
  ],
  ['a file without name or path', [{ fileId: '1' }], 0],
])('%s', (_, files, count) => {
  expect(distinctFiles(files.map((file) => ({ ...file, type: 'file' })))).toHaveLength(count);
});
