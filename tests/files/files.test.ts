import { execFileSync } from 'node:child_process';
import { mkdir, readFile, symlink, writeFile } from 'node:fs/promises';
import { get } from 'node:https';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { beforeAll, expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { computer, fakeProgram, page, setUpJourney } from '../support/journey.ts';

declare const zarn: ZarnApi;

let folder: string;
let outside: string;
let workspaceId: string;

setUpJourney({
  async prepare() {
    folder = join(computer.dir, '季度报告');
    outside = join(computer.dir, '私人.txt');
    await mkdir(join(folder, '数据'), { recursive: true });
    await writeFile(join(folder, '汇总.md'), '# 汇总');
    await writeFile(join(folder, '数据/一月.csv'), '1,2');
    await writeFile(outside, '与工作无关');
    await symlink(outside, join(folder, '链接.txt'));
    // The fake file dialog returns the file outside the workspace.
    await fakeProgram('zenity', `echo '${outside}'`);
  },
});
beforeAll(async () => {
  workspaceId = await page.evaluate(async (path) => (await zarn.workspaces.create('季度报告', path)).id, folder);
});

const download = (url: string): Promise<Buffer> =>
  new Promise((resolve, reject) => {
    get(url, { rejectUnauthorized: false }, (response) => resolve(buffer(response))).on('error', reject);
  });

test('a workspace can be listed and searched, and a file read, saved and watched', async () => {
  const seen = await page.evaluate(async (id) => {
    const changed = new Promise<string>((resolve) => zarn.dock.onFileChanged(({ path }) => resolve(path)));
    const listed = await zarn.workspaces.listDirectory({ workspaceId: id, relativePath: '' });
    const found = await zarn.workspaces.searchFiles({ workspaceId: id, query: '一月' });
    const read = await zarn.files.readEditorFile(id, '汇总.md');
    if (!listed.ok || !found.ok || !read.ok) throw new Error(JSON.stringify([listed, found, read]));
    const path = found.entries[0]!.path.replace('数据/一月.csv', '汇总.md');
    await zarn.dock.watchFiles({ paths: [path] });
    const request = { base64: btoa('# changed'), expectedMtimeMs: read.mtimeMs, backup: true };
    const saved = await zarn.files.writeEditorFile(id, '汇总.md', request);
    return {
      names: listed.entries.map(({ name }) => name),
      found: found.entries.map(({ relativePath }) => relativePath),
      saved: saved.ok,
      savedAgain: await zarn.files.writeEditorFile(id, '汇总.md', request),
      shown: await zarn.files.readPreview(id, '汇总.md'),
      isTheSame: (await changed) === path,
    };
  }, workspaceId);
  expect(seen).toEqual({
    names: ['数据', '汇总.md'],
    found: ['数据/一月.csv'],
    saved: true,
    savedAgain: { ok: false, conflict: true, isGone: false, error: '文件已被外部修改，保存被拒绝' },
    shown: { ok: true, kind: 'text', content: '# changed' },
    isTheSame: true,
  });
  expect(await readFile(join(folder, '汇总.md.bak'), 'utf8')).toBe('# 汇总');
});

test('every file operation rejects special files and paths outside the workspace', async ({ skip }) => {
  skip(process.platform !== 'linux');
  execFileSync('mkfifo', [join(folder, '管道.txt')]);
  await symlink(computer.dir, join(folder, '出口'));
  const messages = await page.evaluate(async (id) => {
    const results: string[] = [];
    const operations: Record<string, (path: string) => Promise<{ ok: boolean; error?: string }>> = {
      preview: (path) => zarn.files.readPreview(id, path),
      read: (path) => zarn.files.readEditorFile(id, path),
      write: (path) => zarn.files.writeEditorFile(id, path, { base64: btoa('x') }),
      list: (relativePath) => zarn.workspaces.listDirectory({ workspaceId: id, relativePath }),
    };
    for (const path of ['../私人.txt', '链接.txt', '管道.txt', '出口/私人.txt', '/dev/zero']) {
      for (const [name, run] of Object.entries(operations)) {
        const result = await run(path);
        results.push(`${name} ${path}: ${result.ok ? 'done' : result.error}`);
      }
    }
    return results;
  }, workspaceId);
  expect(messages).toHaveLength(20);
  for (const result of messages)
    expect(result).toMatch(/: (?:无法打开该文件|.*链接，无法打开|不是文件|路径越界或无效|路径无效|操作失败)$/);
  expect(await readFile(outside, 'utf8')).toBe('与工作无关');
});

test('only files in a workspace or picked by the user can be uploaded', async ({ skip }) => {
  skip(process.platform !== 'linux');
  const upload = (path: string) => page.evaluate((file) => zarn.files.uploadCloud(file), path);
  const refused = { ok: false, error: '该文件不在允许上传的范围内' };
  expect(await upload(outside)).toEqual(refused);
  expect(await upload(join(folder, '链接.txt'))).toEqual(refused);
  expect(await upload(join(folder, '../私人.txt'))).toEqual(refused);
  expect(await page.evaluate(([id, path]) => zarn.files.readPreview(id!, path!), ['', outside])).toEqual({
    ok: false,
    error: '请先选择工作空间',
  });

  const sent = await upload(join(folder, '数据/一月.csv'));
  expect(sent).toMatchObject({ ok: true, name: '一月.csv' });
  expect(String(await download(sent.ok ? sent.fileUrl : ''))).toBe('1,2');

  expect(await page.evaluate(() => zarn.files.select())).toEqual([{ name: '私人.txt', path: outside }]);
  expect(await upload(outside)).toMatchObject({ ok: true, mimeType: 'text/plain' });
  expect(await computer.log()).toContain('PATH_NOT_ADMITTED');
});

test('a dropped file resolves to its path, and a clipboard image is saved as a file', async () => {
  const devTools = await page.context().newCDPSession(page);
  await page.evaluate(() => {
    const input = document.createElement('input');
    input.type = 'file';
    input.id = 'picked';
    document.body.append(input);
  });
  const { root } = await devTools.send('DOM.getDocument');
  const { nodeId } = await devTools.send('DOM.querySelector', { nodeId: root.nodeId, selector: '#picked' });
  await devTools.send('DOM.setFileInputFiles', { nodeId, files: [outside] });
  const paths = await page.evaluate(async () => {
    const [file] = document.querySelector<HTMLInputElement>('#picked')!.files!;
    return [await zarn.files.pathForDrop(file!), await zarn.files.pathForDrop(new File(['x'], 'made.txt'))];
  });
  expect(paths).toEqual([outside, '']);

  await page
    .context()
    .grantPermissions(['clipboard-read', 'clipboard-write'], { origin: 'http://pelvodevu.localhost' });
  const pasted = await page.evaluate(async () => {
    const none = await zarn.files.saveClipboardImage();
    const canvas = new OffscreenCanvas(3, 2);
    canvas.getContext('2d')!.fillRect(0, 0, 3, 2);
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': canvas.convertToBlob({ type: 'image/png' }) })]);
    return { none, image: await zarn.files.saveClipboardImage() };
  });
  const name = expect.stringMatching(/^截图-\d{8}-\d{6}-\w{4}\.png$/);
  expect(pasted).toEqual({ none: null, image: { name, path: expect.any(String) } });
  const path = pasted.image!.path;
  expect((await readFile(path)).toString('latin1', 1, 4)).toBe('PNG');
  await page.evaluate((paths) => Promise.all(paths.map((one) => zarn.files.deletePastedImage(one))), [path, outside]);
  await expect(readFile(path)).rejects.toThrow('ENOENT');
  expect(await readFile(outside, 'utf8')).toBeTruthy();
});

test('task folders use the configured root, and removing a workspace keeps a user-chosen folder', async () => {
  const chosen = join(computer.dir, '成果');
  const made = await page.evaluate(async (path) => {
    await zarn.workspaces.setDefaultRoot(path);
    const { id, hostPath } = await zarn.workspaces.createDefault();
    await zarn.workspaces.remove(id);
    return hostPath;
  }, chosen);
  expect(made.startsWith(chosen)).toBe(true);
  const listing = await page.evaluate((path) => zarn.localFs.listDirectory(path), chosen);
  expect(listing).toEqual({ ok: true, entries: [] });
  await page.evaluate((id) => zarn.workspaces.remove(id), workspaceId);
  expect(await readFile(join(folder, '汇总.md'), 'utf8')).toBe('# changed');
});
