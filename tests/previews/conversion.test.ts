import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdir, readdir, symlink, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { computer, fakeProgram, page, setUpJourney, startApp } from '../support/journey.ts';
import { whyNoLibreOffice, wordDocument } from '../support/office.ts';
import { signIn } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';
import { copiedText, LinkedFiles } from './linked-files.ts';
import { pdfOf } from './pane-fixtures.ts';

declare const zarn: ZarnApi;

const LONG = { timeout: 90_000, interval: 250 };
const isLinux = process.platform === 'linux';
let folder: string;
let workspaceId: string;

setUpJourney({
  app: 'not-started',
  perTest: true,
  async prepare() {
    folder = join(computer.dir, '文档');
    await mkdir(folder);
    await writeFile(join(folder, '报告.docx'), wordDocument(['季度报告']));
    return { ZARN_OFFICE_CONVERT: 'on', ZARN_DOCX_WARM: '0' };
  },
});

async function openWorkspace(env: NodeJS.ProcessEnv = {}): Promise<void> {
  await startApp(env);
  await signIn(page);
  workspaceId = await page.evaluate(async (path) => (await zarn.workspaces.create('文档', path)).id, folder);
}

/** Returns the preview's kind and its first bytes, or the error. */
function preview(name: string): Promise<string> {
  return page.evaluate(
    async ([id, path]) => {
      const result = await zarn.files.readPreview(id, path);
      return result.ok ? `${result.kind} ${atob(result.content).slice(0, 2)}` : result.error;
    },
    [workspaceId, name] as const,
  );
}

/** Returns a PATH with every program of this machine except one. */
async function pathWithout(program: string): Promise<string> {
  const folders = process.env.PATH!.split(':');
  const copy = join(computer.dir, 'other-programs');
  await mkdir(copy);
  for (const source of folders.filter((dir) => existsSync(join(dir, program)))) {
    const names = (await readdir(source)).filter((name) => name !== program && !existsSync(join(copy, name)));
    await Promise.allSettled(names.map((name) => symlink(join(source, name), join(copy, name))));
  }
  return folders.map((dir) => (existsSync(join(dir, program)) ? copy : dir)).join(':');
}

const countConversions = async () => (await computer.log()).split('task-start key=').length - 1;
const converters = () => processesOf(computer.dir).filter(({ command }) => command.includes('soffice'));

test('LibreOffice converts a document once per version, and fetches nothing that it links', async ({ skip }) => {
  const reason = whyNoLibreOffice();
  if (reason) skip(reason);
  let requests = 0;
  const server = createServer((_, response) => response.end(String((requests += 1)))).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  await openWorkspace();

  // On a busy machine the first previews miss their budget and return the document itself.
  await expect.poll(() => preview('报告.docx'), LONG).toBe('pdf %P');
  expect(await preview('报告.docx')).toBe('pdf %P');
  expect(await countConversions()).toBe(1);

  const picture = `http://127.0.0.1:${(server.address() as AddressInfo).port}/a.png`;
  await writeFile(join(folder, '报告.docx'), wordDocument(['第二版'], picture));
  await expect.poll(() => preview('报告.docx'), LONG).toBe('pdf %P');
  expect([await countConversions(), requests]).toEqual([2, 0]);

  await writeFile(join(folder, '损坏.docx'), 'not an archive');
  expect(await preview('损坏.docx')).toBe('binary no');
});

test('a converted document is copied by its paragraphs', async ({ skip }) => {
  const reason = whyNoLibreOffice();
  if (reason) skip(reason);
  await startApp();
  await signIn(page);
  const files = await LinkedFiles.start(page);
  const texts = [
    '截至2026年12月15日，总价为 1,296,000.00 元，由双方确认。'.repeat(4),
    'The price includes tax. '.repeat(9).trim(),
  ];
  await files.open('合同.docx', wordDocument(texts));
  const text = files.preview.locator('.pdf-text-layer > span').first();
  await text.click(LONG);
  await page.keyboard.press('Control+a');
  expect((await copiedText(page)).split('\n')).toEqual(texts);
});

test.runIf(isLinux)('without a converter the document arrives as it is, and a large file arrives whole', async () => {
  await openWorkspace({ PATH: await pathWithout('soffice') });
  expect(await preview('报告.docx')).toBe('binary PK');
  expect(await computer.log()).not.toContain('"phase":"conversion"');

  const video = randomBytes(5_000_000);
  await writeFile(join(folder, 'a.mp4'), video);
  const result = await page.evaluate((id) => zarn.files.readPreview(id, 'a.mp4'), workspaceId);
  const digest = (text: string) => createHash('sha256').update(text).digest('hex');
  expect(result).toMatchObject({ ok: true, kind: 'media', mime: 'video/mp4' });
  expect(result.ok && digest(result.content)).toBe(digest(video.toString('base64')));
});

test.runIf(isLinux)('a converter that hangs delays the document only briefly, and quitting kills it', async () => {
  await fakeProgram('soffice', 'trap "" TERM; sleep 600 & wait');
  await openWorkspace();
  expect(await preview('报告.docx')).toBe('binary PK');
  await expect.poll(converters, LONG).not.toEqual([]);
  await computer.closeWindow(page);
  expect(processesOf(join(computer.dataDir, 'pelvoDevuDebug/office-conversion'))).toEqual([]);
  expect(await computer.log()).not.toMatch(/Office 退出清理失败|强制终止 Worker/);
});

test.runIf(isLinux)('documents are converted in advance, so the first preview comes from the cache', async () => {
  await fakeProgram('soffice', 'for input; do :; done; echo "%PDF %%EOF" > "${input%.docx}.pdf"');
  await openWorkspace();
  await computer.closeWindow(page);
  await startApp({ ZARN_DOCX_WARM: '1' });
  await expect.poll(() => computer.log(), LONG).toContain('warm-complete');
  expect(await preview('报告.docx')).toBe('pdf %P');
  expect(await countConversions()).toBe(1);
});

test.runIf(isLinux)('a reader keeps their place when a changed document is no longer converted', async () => {
  const converted = join(computer.dir, 'converted.pdf');
  const texts = Array.from({ length: 40 }, (_, index) => `第 ${index + 1} 页`);
  await writeFile(converted, pdfOf(texts));
  await fakeProgram('soffice', `for input; do :; done; mv "${converted}" "\${input%.docx}.pdf"`);
  await startApp();
  await signIn(page);
  const files = await LinkedFiles.start(page);
  const document = (title: string) =>
    wordDocument([title, ...texts.flatMap((text) => Array.from({ length: 40 }, () => text))]);
  await files.write('长文.docx', document('初稿'));
  // On a busy machine the first previews miss their budget.
  const path = join(files.folder, '长文.docx');
  const kind = () =>
    page.evaluate(async (name) => {
      const result = await zarn.files.readPreview('', name, decodeURIComponent(location.href.split('/').at(-1)!));
      return result.ok && result.kind;
    }, path);
  await expect.poll(kind, LONG).toBe('pdf');
  await files.open('长文.docx');
  await files.preview.locator('[data-page="30"]').evaluate((element) => element.scrollIntoView());
  await files.preview.getByText('第 30 页').waitFor();

  const scroller = files.preview.locator('[tabindex]').last();
  const share = () => scroller.evaluate(({ scrollTop, scrollHeight }) => scrollTop / scrollHeight);
  for (const title of ['二稿', '定稿']) {
    // The program that saves the document may empty it first.
    await files.write('长文.docx', '');
    await files.preview.getByText('无法预览该文档').waitFor({ timeout: 30_000 });
    await files.write('长文.docx', document(title));
    await files.preview.getByTestId('docx-preview').getByText(title).waitFor({ state: 'attached', timeout: 30_000 });
    await expect.poll(share).toBeCloseTo(29 / 40, 1);
  }
});

test.runIf(isLinux)('a document that keeps changing is shown as it is now, and later as a PDF', async () => {
  const converted = join(computer.dir, 'converted.pdf');
  await fakeProgram(
    'soffice',
    `for input; do :; done; until [ -e '${converted}' ]; do sleep 0.2; done; cp '${converted}' "\${input%.docx}.pdf"`,
  );
  await startApp();
  await signIn(page);
  const files = await LinkedFiles.start(page);
  let version = 0;
  const change = () => files.write('汇总.docx', wordDocument([`第 ${(version += 1)} 稿`]));
  await change();
  await files.open('汇总.docx');
  await files.preview.getByText('第 1 稿').waitFor();

  const changes = setInterval(change, 1500);
  onTestFinished(() => clearInterval(changes));
  const shown = async () => Number(/\d+/.exec((await files.preview.getByText(/^第 \d+ 稿$/).textContent())!)![0]);
  await expect.poll(shown).toBeGreaterThan(1);
  await expect.poll(shown).toBeGreaterThan(version);
  clearInterval(changes);
  await expect.poll(shown).toBe(version);

  // The PDF comes with the read after this one, and may not take away what the reader is about to copy.
  const reads = async () => (await computer.log()).split('"file.read-preview"').length;
  const nextRead = async () => {
    const before = await reads();
    await expect.poll(reads, LONG).toBeGreaterThan(before);
  };
  await files.preview.getByText(/^第 \d+ 稿$/).click({ clickCount: 3 });
  await nextRead();
  await writeFile(converted, pdfOf(['定稿']));
  await nextRead();
  expect(await copiedText(page)).toContain(`第 ${version} 稿`);
  await page.getByRole('textbox', { name: '任务描述' }).click();
  await files.preview.and(page.locator('[data-kind="pdf"]')).getByText('定稿').waitFor({ timeout: 30_000 });
});
