/*
 * Checks validation messages, outcomes of the edit service and the choice of temporary folder. No
 * office application is needed: small Node programs play the script, reading the job file and
 * writing the report as a real one would. Each test gets its own folder with a dummy deck, removed
 * afterwards.
 */
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { PptComEditorService, createDevuDir } from './ppt-com-editor-service.ts';
import { validateOperations } from './validate.ts';

const TEXT = { slideIndex: 0, sourceId: '2', kind: 'text', text: '新' };
/**
 * Inherits slide, element and text from `TEXT`, so a case need only override the field it breaks.
 */
const CELL = { ...TEXT, kind: 'table-cell', row: 1, col: 1 };
const log = { info() {}, warn() {} };

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'slide-edits-'));
  await writeFile(join(folder, 'deck.pptx'), 'old');
});
afterEach(() => rm(folder, { recursive: true, force: true }));

// Each row breaks one rule. The last expects null because a kind the validator doesn't know is let
// through.
test.each([
  [[], '没有可应用的改动'],
  [[TEXT, null], '改动格式错误'],
  [[{ ...TEXT, slideIndex: -1 }], '页码无效'],
  [[{ ...TEXT, sourceId: ' ' }], '元素 ID 无效'],
  [[{ ...TEXT, kind: 'geometry', left: '1', top: 1, width: 1, rotate: 0 }], '位置尺寸无效'],
  [[{ ...CELL, row: 0 }], '表格坐标无效'],
  [[{ ...CELL, text: 'x'.repeat(500_001) }], '表格文字无效'],
  [[CELL, { ...TEXT, kind: 'unknown' }], null],
])('operations %# give %s', (operations, problem) => {
  expect(validateOperations(operations)).toBe(problem);
});

// The first program reports success and then exits with 1, which shows that the report outranks
// the exit status. The third names an unknown provider, which is left out of the outcome.
test.each([
  [
    "fs.writeFileSync(job.src, job.operations[0].text); report({ ok: true, provider: 'powerpoint' }); process.exit(1)",
    { ok: true, bytes: Buffer.from('新'), provider: 'powerpoint' },
  ],
  ["report({ ok: false, error: '被占用', provider: 'wps' })", { ok: false, error: '被占用', provider: 'wps' }],
  ["report({ ok: false, provider: 'other' })", { ok: false, error: '本机 PowerPoint/WPS 保存失败' }],
  ["fs.writeFileSync(job.src, ''); report({ ok: true })", { ok: false, error: '本机 Office 未生成输出文件' }],
  ['process.exit(3)', { ok: false, error: expect.stringContaining('Command failed') }],
])('a script that runs `%s` decides the outcome, and leaves nothing behind', async (body, outcome) => {
  // With `-e` there is no script path in `process.argv`, so the job file is at index 1. The
  // doubled backslash leaves the escape for the child to interpret, and the report starts with a
  // byte order mark the service must strip.
  const program = `const job = JSON.parse(fs.readFileSync(process.argv[1], 'utf8'));
    const report = (result) => fs.writeFileSync(job.resultFile, '\\ufeff' + JSON.stringify(result)); ${body}`;
  const service = new PptComEditorService({
    log,
    tempFolder: folder,
    automation: { script: '', command: (_, job) => [process.execPath, ['-e', program, job]], spareTempFolders: [] },
  });
  expect(await service.apply({ absolutePath: join(folder, 'deck.pptx'), operations: [TEXT] })).toEqual(outcome);
  // Only the deck remains, so the working folder was removed after success and failure alike.
  expect(await readdir(folder)).toEqual(['deck.pptx']);
});

test('without an office application the job fails', async () => {
  const service = new PptComEditorService({ log, automation: undefined });
  // The empty path does no harm, as the service returns before reading the source.
  expect(await service.apply({ absolutePath: '', operations: [TEXT] })).toEqual({
    ok: false,
    error: '未找到本机 PowerPoint/WPS',
  });
});

test('a temporary folder with a Chinese name is passed over', async () => {
  const chinese = join(folder, '张三');
  await mkdir(chinese);
  expect(await createDevuDir([chinese, folder])).toContain(join(folder, 'zarn-ppt-com-'));
  await expect(createDevuDir([chinese])).rejects.toThrow('无法创建 ASCII 临时目录');
  // The folder was created there before its path was rejected, so this proves it was deleted
  // again.
  expect(await readdir(chinese)).toEqual([]);
});
