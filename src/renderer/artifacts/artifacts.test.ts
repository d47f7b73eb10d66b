/*
 * Pins down how the file blocks of answers become artifacts: which blocks count as one file, which
 * path survives, how entries are labelled, and which file a path or a name stands for. The cases
 * mix Windows, POSIX and URL paths, because the rules differ between them.
 */
import { expect, test } from 'vitest';
import type { FileBlock } from '#shared/chat/chat';
import { resolveFileRevealPath } from './artifact-paths.ts';
import { dedupeDockArtifacts, deliveredFile, dockArtifactDisplayName, extractPanelData } from './artifacts.ts';

const withId = (artifactId: string, url: string) => ({ artifactId, url });
/**
 * Unlike `withId`, adds a `sourceUrl`, on which the merging of numbered copies depends in the
 * cases below.
 */
const downloaded = (artifactId: string, url: string) => ({
  artifactId,
  url,
  sourceUrl: `https://x.test/${artifactId}`,
});

// Downloads named `a.docx`, `a (1).docx` and `a (2).docx` leave just the last, while `海报 (1).svg`
// and `海报 (2).svg`, which have no source, stay apart. A relative path joins the absolute one that
// ends in it: `二月/r.docx` disappears into `/w/二月/r.docx`, but `三月/r.docx` matches none and stays.
// File ids match regardless of case.
test.each<[Partial<FileBlock>[], string[]]>([
  [[{ url: 'C:\\w\\report.docx' }, { name: 'report.docx' }], ['C:\\w\\report.docx']],
  [[downloaded('1', 'C:\\w\\a.docx'), downloaded('2', 'C:\\w\\a (1).docx')], ['C:\\w\\a (1).docx']],
  [['a.docx', 'a (1).docx', 'a (2).docx'].map((name) => downloaded(name, `/w/${name}`)), ['/w/a (2).docx']],
  [
    ['05-01 09.00.00', '05-01 09.30.00'].map((answer) => downloaded(answer, `/w/${answer}/a.docx`)),
    ['/w/05-01 09.30.00/a.docx'],
  ],
  [
    [{ url: '/w/海报 (1).svg' }, { url: '/w/海报 (2).svg' }],
    ['/w/海报 (1).svg', '/w/海报 (2).svg'],
  ],
  [
    [withId('1', 'C:\\a\\r.docx'), withId('2', 'C:\\b\\r.docx')],
    ['C:\\a\\r.docx', 'C:\\b\\r.docx'],
  ],
  [
    ['/w/一月/r.docx', '/w/二月/r.docx', './一月/r.docx', '二月/r.docx', '三月/r.docx'].map((url) => ({ url })),
    ['/w/一月/r.docx', '/w/二月/r.docx', '三月/r.docx'],
  ],
  [[{ url: 'C:\\w\\a.md' }, { url: '/mnt/c/w/a.md' }], ['/mnt/c/w/a.md']],
  [
    [
      { fileId: 'AB', url: '/w/a.md' },
      { fileId: 'ab', url: 'https://x.test/long-name.md' },
    ],
    ['/w/a.md'],
  ],
  [[{ url: '/w/a.md', isError: true }, { url: 'data:text/plain,a' }, { url: 'javascript:alert(1)' }], []],
])('the blocks %j give the artifacts %j', (files, paths) => {
  const blocks = files.map((file) => ({ ...file, type: 'file' as const }));
  const { artifacts } = extractPanelData([{ role: 'assistant', blocks, createdAt: 1 }]);
  expect(artifacts.map(({ path }) => path)).toEqual(paths);
});

test('a merged entry has the newer path and keeps the snapshot', () => {
  // The newer entry comes first in the list and has a relative path, so neither the position nor
  // an absolute path decides here, but `lastSeenAt`.
  const older = { path: '/w/a.md', snapshotPath: '/copies/a.md', lastSeenAt: 1 };
  expect(dedupeDockArtifacts([{ path: 'a.md', lastSeenAt: 2 }, older])).toEqual([
    { path: 'a.md', snapshotPath: '/copies/a.md', lastSeenAt: 2 },
  ]);
});

test('files of the same name get longer labels', () => {
  const paths = [
    'C:\\Data\\Sub\\报告.pdf',
    'C:\\Data2\\报告.pdf',
    'https://x.test/%E6%8A%A5%E5%91%8A.pdf?x=1',
    'C:\\b.md',
  ];
  const all = paths.map((path) => ({ path }));
  // The host path matches despite its case and trailing slash, which leaves `Sub/报告.pdf`.
  // `C:\Data2` merely begins with the same letters and is not inside `c:/data`, so that file gets
  // its parent folder. The URL gets its host name and a decoded file name without the query.
  // `b.md` is unique and stays short.
  const labels = all.map((artifact) => dockArtifactDisplayName(artifact, all, 'c:/data/'));
  expect(labels).toEqual(['Sub/报告.pdf', 'Data2/报告.pdf', 'x.test/报告.pdf', 'b.md']);
});

// `/mnt/d` becomes `D:\` beside a Windows host path but stays as it is beside a POSIX one. A
// relative path without a host path, and a URL, have no local file.
test.each([
  ['"docs/a.md"', 'C:\\ws\\', 'C:\\ws\\docs\\a.md'],
  ['docs\\a.md', '/home/u/ws', '/home/u/ws/docs/a.md'],
  ['/mnt/d/a/b.md', 'C:\\ws', 'D:\\a\\b.md'],
  ['/mnt/d/a/b.md', '/home/u/ws', '/mnt/d/a/b.md'],
  ['a.md', undefined, undefined],
  ['https://x.test/a.md', '/ws', undefined],
])('%s in %s is the local file %s', (path, hostPath, expected) => {
  expect(resolveFileRevealPath(path, hostPath)).toBe(expected);
});

test('a name in an answer means the file that came with it, or else the last one before', () => {
  const file = (url: string) => ({ type: 'file', name: '报告.md', url }) as const;
  const answer = (id: string, ...blocks: ReturnType<typeof file>[]) => ({
    id,
    conversationId: 'c',
    role: 'assistant' as const,
    createdAt: 1,
    blocks,
  });
  const messages = [answer('1'), answer('2', file('/x/2.md')), answer('3'), answer('4', file('/x/4.md'))];
  // Asks from the answer at `index`, optionally with files given separately from the messages.
  const meant = (index: number, files?: FileBlock[]) =>
    deliveredFile('out/报告.md', messages, { turn: { id: '', responses: [messages[index]!] }, files });
  // The first answer gets undefined, because files of later answers don't count. The third has no
  // file of its own and gets that of the second.
  expect([0, 1, 2, 3].map((index) => meant(index))).toEqual([undefined, '/x/2.md', '/x/2.md', '/x/4.md']);
  // Files passed in win over those of earlier answers.
  expect(meant(2, [file('/x/3.md')])).toBe('/x/3.md');
});
