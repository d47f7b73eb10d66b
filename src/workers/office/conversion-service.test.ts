import { mkdtemp, readdir, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Command, OfficeAutomation } from '#shell/platform/office';
import { ConversionService } from './conversion-service.ts';
import { PdfCache } from './pdf-cache.ts';
import { AutomationReaper } from './reaper.ts';
import { Reporter } from './reporter.ts';
import { makeSafeCopy } from './safe-copy.ts';

const PDF = Buffer.from('%PDF %%EOF');
const automation: OfficeAutomation = {
  convert: ({ output }) => ['automate', [output]],
  listProcesses: (name) => ['list', [name]],
  killTree: (pid) => ['kill', [String(pid)]],
  sweep: () => ['sweep', []],
};
const automated = (processId: number, more = {}) => ({ processId, commandLine: 'WPS.exe /Automation', ...more });

let home: string;
let commands: string[];
/** What the process listings print, in turn. */
let listings: unknown[];
let failing: string[];

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'conversion-'));
  [commands, listings, failing] = [[], [], []];
  await writeFile(join(home, 'a.docx'), zipSync({}));
});
afterEach(() => rm(home, { recursive: true, force: true }));

async function runOfficeProcess([program, args]: Command) {
  commands.push(program === 'kill' ? `kill ${args[0]}` : program);
  if (failing.includes(program)) return { code: 1, stdout: '', stderr: 'refused' };
  if (program === 'automate' || program === 'soffice') await writeFile(args.at(-1)!.replace(/docx$/, 'pdf'), PDF);
  return { code: 0, stdout: program === 'list' ? (JSON.stringify(listings.shift()) ?? '') : '', stderr: '' };
}

async function convertWith(progId: string) {
  const tools = { automation, isAlive: (pid: number) => pid === 9 };
  const deps = { tools, runner: { runOfficeProcess }, reporter: new Reporter(() => {}) };
  const probe = { probe: async () => ({ status: 'found' as const, progId, soffice: 'soffice' }), invalidate() {} };
  const service = new ConversionService({
    ...deps,
    reaper: new AutomationReaper(deps),
    probes: { docx: probe, pptx: probe },
    cache: new PdfCache(join(home, 'cache')),
    tempRoot: home,
  });
  const inputPath = join(home, 'a.docx');
  const version = { inputPath, mtimeMs: (await stat(inputPath)).mtimeMs, kind: 'docx' as const };
  await service.convertOfficeToPdf(version, new AbortController().signal);
  return service.cachedPdf(version);
}

test('ends only the WPS processes that the conversion started', async () => {
  const others = [automated(1), automated(2, { commandLine: 'wps.exe a.docx' }), automated(3, { createdMs: 1000 })];
  listings = [
    automated(1),
    [...others, automated(4), automated(5, { processId: '5', createdMs: Date.now() + 60_000 })],
  ];
  // The kill command also fails for a process that has just exited.
  failing = ['kill'];
  expect(await convertWith('KWps.Application')).toEqual(PDF);
  expect(commands).toEqual(['list', 'automate', 'list', 'kill 4', 'kill 5']);
});

test.each([
  [[], '转换后 WPS 回收失败: Error: 转换前 WPS 枚举失败，无法确定回收范围'],
  [[[]], '转换后 WPS 枚举失败，无法确认回收结果'],
  [[[], [automated(9)]], 'PID 9 终止失败，退出码 1: refused'],
])('the listings %j make the cleanup fail', async (printed, message) => {
  [listings, failing] = [[...printed], ['kill']];
  await expect(convertWith('KWps.Application')).rejects.toThrow(message);
});

test('when Word fails, its process is ended and LibreOffice takes over', async () => {
  [listings, failing] = [[automated(4, { commandLine: 'WINWORD.EXE /Automation -Embedding' })], ['automate']];
  expect(await convertWith('Word.Application')).toEqual(PDF);
  expect(commands).toEqual(['automate', 'list', 'kill 4', 'soffice']);
});

test('remembers a document that no program converts, and leaves no copy of it', async () => {
  [listings, failing] = [[[]], ['automate', 'soffice']];
  expect(await convertWith('Word.Application')).toBe('failed');
  expect((await readdir(home)).toSorted()).toEqual(['a.docx', 'profile']);
});

test('the copy for a converter keeps its hyperlinks and loses all other outside targets', async () => {
  const relationships = (picture: string, template: string) =>
    `<Relationships><Relationship Type="x/hyperlink" Target="https://a" TargetMode="External"/>
    <Relationship Type="x/styles" Target="styles.xml"/>
    <Relationship Id='>' TargetMode = '&#69;xternal' Type="x/image" ${picture}/>
    <r:Relationship Type="x/attachedTemplate" ${template} TargetMode="External"/></Relationships>`;
  const zipOf = (xml: string) => zipSync({ 'word/_rels/a.rels': strToU8(xml), 'word/a.xml': strToU8('text') });
  const copy = unzipSync(await makeSafeCopy(zipOf(relationships("Target='https://b'", 'Target="\\\\c\\d"'))));
  expect(Object.values(copy).map((part) => strFromU8(part))).toEqual([
    relationships('Target="NULL"', 'Target="NULL"'),
    'text',
  ]);
  await expect(makeSafeCopy(zipOf('<!DOCTYPE a><a/>'))).rejects.toThrow("can't be checked");
});

test('a full cache drops the PDF that was used least recently', async () => {
  const dir = join(home, 'cache');
  const open = () => new PdfCache(dir, PDF.length * 2);
  const [a, b, c] = [1, 2, 3].map((mtimeMs) => ({ inputPath: 'a', mtimeMs }));
  await open().put(a!, PDF);
  await open().put(b!, PDF);
  const earlier = new Date(Date.now() - 60_000);
  for (const name of await readdir(dir)) await utimes(join(dir, name), earlier, earlier);
  await open().get(a!);
  await open().put(c!, PDF);
  expect(await Promise.all([a, b, c].map((version) => open().get(version!)))).toEqual([PDF, undefined, PDF]);
});
