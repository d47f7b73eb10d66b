import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import systemPath, { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { AuditInput } from '#core/base';
import { FolderRules } from '#core/workspaces';
import type { PptComRequest } from '#shared/bridge/pptx-com';
import { createPptxComHandlers } from './pptx-com.ts';

/** Appends the first operation's text to the copy, and fails if there is none. */
const SCRIPT = `const fs = require('node:fs');
const { src, resultFile, operations: [{ text }] } = JSON.parse(fs.readFileSync(process.argv[1], 'utf8'));
fs.appendFileSync(src, text);
fs.writeFileSync(resultFile, JSON.stringify({ ok: text !== '', error: '无法保存', provider: 'wps' }));`;

let home: string;
let audits: AuditInput[];

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'slide-requests-'));
  audits = [];
  for (const name of ['work/a', 'work/rejected', 'project/a', 'project/b']) {
    await mkdir(join(home, name, '..'), { recursive: true });
    await writeFile(join(home, `${name}.pptx`), name);
  }
  await symlink(join(home, 'project/a.pptx'), join(home, 'work/outside.pptx'));
  await symlink(join(home, 'work/rejected.pptx'), join(home, 'work/alias.pptx'));
});
afterEach(() => rm(home, { recursive: true, force: true }));

function apply(request: Partial<PptComRequest>, text = '+') {
  const handlers = createPptxComHandlers({
    folders: new FolderRules(systemPath),
    log: { info: () => {}, warn: () => {}, writeAudit: (audit) => void audits.push(audit) },
    safety: { isRejectedFilePath: (path) => path.includes('rejected'), checkFile: async () => 'accept' },
    workspaces: {
      list: async () => [{ id: 'w', name: 'w', hostPath: join(home, 'work'), runtimePath: join(home, 'work') }],
      previewExtraRoots: () => [],
    },
    resolveConversationProjectDir: async () => join(home, 'project'),
    userRoot: () => undefined,
    automation: { script: '', command: (_, job) => [process.execPath, ['-e', SCRIPT, job]], spareTempFolders: [] },
  });
  const operations = [{ slideIndex: 0, sourceId: '2', kind: 'text', text } as const];
  return handlers.apply({ path: 'a.pptx', workspaceId: 'w', conversationId: 'c', operations, ...request });
}

test.each<[Partial<PptComRequest>, string]>([
  [{ path: ' ' }, '路径无效'],
  [{ operations: [] }, '没有可应用的改动'],
  [{ path: 'b.pptx' }, '无法解析文件路径，请先选择工作空间'],
  [{ path: '../project/a.pptx' }, '无法解析文件路径，请先选择工作空间'],
  [{ path: 'outside.pptx' }, '无法解析文件路径，请先选择工作空间'],
  [{ path: 'rejected.pptx' }, '文件非法，暂不支持编辑'],
  [{ path: 'alias.pptx' }, '文件非法，暂不支持编辑'],
])('refuses %j without an audit record', async (request, error) => {
  expect(await apply(request)).toEqual({ ok: false, error });
  expect(audits).toEqual([]);
});

test("returns an edited copy, from the conversation's folder if the workspace is unknown, and audits it", async () => {
  expect(await apply({ workspaceId: 'gone' })).toEqual({ ok: true, base64: btoa('project/a+'), provider: 'wps' });
  expect(await readFile(join(home, 'project/a.pptx'), 'utf8')).toBe('project/a');
  expect(await apply({}, '')).toEqual({ ok: false, error: '无法保存', provider: 'wps' });
  expect(audits).toMatchObject([
    { event: 'file.write-editor', result: 'success', details: { source: 'ppt-com', provider: 'wps', bytes: 10 } },
    { event: 'file.write-editor', result: 'failed', errorCode: 'PPT_COM_APPLY_FAILED' },
  ]);
});
