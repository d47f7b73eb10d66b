import { expect, test } from 'vitest';
import { ZarnError } from '#shared/lib/errors';
import { openMarkdownLink, type OpenLinkDeps } from './open-link.ts';

test.each([
  ['A.TXT', ['file c c:\\ws\\a.txt']],
  ['images', ['tree c images']],
  ['gone.txt', ['找不到该文件或目录']],
  ['silent/a.txt', ['磁盘没有响应']],
  ['C:/tools/run.exe', ['stat', 'file c C:/tools/run.exe']],
  ['C:/tools', ['stat', 'system C:/tools']],
  ['C:/WS/images', ['stat', 'tree c images']],
  ['C:/WS/.github', ['stat', 'system C:/WS/.github']],
  ['C:/gone', ['stat', '找不到该文件或目录']],
  ['C:/silent', ['stat', '磁盘没有响应']],
  ['C:/locked.exe', ['stat', 'system C:/locked.exe']],
  ['file://nas/home/run.exe', ['stat', 'file c \\\\nas\\home\\run.exe']],
  ['#top', []],
])('follows a link to %s', async (href, expected) => {
  const calls: string[] = [];
  const deps: OpenLinkDeps = {
    zarn: {
      files: {
        async stat(path) {
          calls.push('stat');
          if (path.includes('locked')) throw new Error('failed');
          return { ok: path.endsWith('.exe') };
        },
        async openPath(path) {
          if (path.includes('gone')) throw new ZarnError('missing', 'PATH_NOT_FOUND');
          if (path.includes('silent')) throw new Error('磁盘没有响应');
          calls.push(`system ${path}`);
        },
      },
      workspaces: {
        // A very large folder keeps returning the last offset.
        async listDirectory({ offset, relativePath }) {
          if (relativePath === 'silent') return { ok: false, error: '磁盘没有响应' };
          return offset
            ? { ok: true, entries: [{ name: 'a.txt', kind: 'file', relativePath: 'a.txt' }], nextOffset: 1 }
            : { ok: true, entries: [{ name: 'images', kind: 'directory', relativePath: 'images' }], nextOffset: 1 };
        },
      },
    },
    dock: {
      openPreview: (key, path) => calls.push(`file ${key} ${path}`),
      openProjectFiles: (key, path) => calls.push(`tree ${key} ${path}`),
    },
    folderOf: async () => 'c:\\ws',
    showToast: (message) => calls.push(message),
  };
  await openMarkdownLink(deps, { path: 'readme.md', conversationId: 'c' }, href);
  expect(calls).toEqual(expected);
});
