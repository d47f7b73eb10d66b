import { mkdtemp, readdir, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { AutomationProcess, Command, OfficeAutomation } from '#shell/platform/office';
import { ConversionService } from './conversion-service.ts';
import { PdfCache } from './pdf-cache.ts';
import { AutomationReaper } from './reaper.ts';
import { Reporter } from './reporter.ts';

const PDF = Buffer.from('%PDF %%EOF');
const automation: OfficeAutomation = {
  convert: ({ output }) => ['automate', [output]],
  listProcesses() {
    if (!running) throw new Error('refused');
    return [...running];
  },
};

const tools = {
  automation,
  isAlive: (pid: number) => pid === 9,
  killTree: async (pid: number) => void commands.push(`kill ${pid}`),
};

let home: string;
let commands: string[];
/** Undefined if Windows refuses to list them. */
let running: AutomationProcess[] | undefined;
/** What an automation leaves running. */
let started: AutomationProcess[];
let failing: string[];

function officeProcess(pid: number, more: Partial<AutomationProcess> = {}): AutomationProcess {
  const commandLine = 'WPS.exe /Automation WINWORD.EXE -Embedding';
  return { pid, createdAt: Date.now() + 60_000, commandLine, hasWindow: false, ...more };
}

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'conversion-'));
  [commands, running, started, failing] = [[], [], [], []];
  await writeFile(join(home, 'a.docx'), zipSync({}));
});
afterEach(() => rm(home, { recursive: true, force: true }));

async function runOfficeProcess([program, args]: Command) {
  commands.push(program);
  if (program === 'automate') running?.push(...started);
  if (failing.includes(program)) return { code: 1, stdout: '', stderr: 'refused' };
  if (program === 'automate' || program === 'soffice') await writeFile(args.at(-1)!.replace(/docx$/, 'pdf'), PDF);
  return { code: 0, stdout: '', stderr: '' };
}

async function convertWith(progId: string | undefined) {
  const deps = { tools, runner: { runOfficeProcess }, reporter: new Reporter(() => {}) };
  const found = progId ? ({ status: 'found', progId, soffice: 'soffice' } as const) : ({ status: 'missing' } as const);
  const probe = { probe: async () => found, invalidate() {} };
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

test.each(['KWps.Application', 'Word.Application'])('%s: ends only what the conversion left', async (progId) => {
  running = [officeProcess(1)];
  started = [
    officeProcess(2, { commandLine: 'wps.exe winword.exe a.docx' }),
    officeProcess(3, { createdAt: 1000 }),
    officeProcess(4, { hasWindow: true }),
    officeProcess(5),
    officeProcess(6),
  ];
  expect(await convertWith(progId)).toEqual(PDF);
  expect(commands).toEqual(['automate', 'kill 5', 'kill 6']);
});

test('a sweep ends only what automation left during earlier runs', async () => {
  running = [
    officeProcess(1),
    officeProcess(2, { createdAt: 1000 }),
    officeProcess(3, { createdAt: 1000, hasWindow: true }),
    officeProcess(4, { createdAt: 1000, commandLine: 'wps.exe wpp.exe' }),
  ];
  await new AutomationReaper({ tools, reporter: new Reporter(() => {}) }).startOrphanWpsSweep();
  expect(commands).toEqual(['kill 2']);
});

test('a process that survives, or a failed listing, makes the cleanup fail', async () => {
  started = [officeProcess(9)];
  await expect(convertWith('KWps.Application')).rejects.toThrow('WPS 进程终止失败: 9');
  running = undefined;
  await expect(convertWith('KWps.Application')).rejects.toThrow('转换前 WPS 枚举失败，无法确定回收范围');
});

test('when Word fails, its process is ended and LibreOffice takes over', async () => {
  [started, failing] = [[officeProcess(4)], ['automate']];
  expect(await convertWith('Word.Application')).toEqual(PDF);
  expect(commands).toEqual(['automate', 'kill 4', 'soffice']);
});

test('remembers a document that no program converts, and leaves no copy of it', async () => {
  failing = ['automate', 'soffice'];
  expect(await convertWith('Word.Application')).toBe('failed');
  expect((await readdir(home)).toSorted()).toEqual(['a.docx', 'profile']);
});

test('a document with tracked changes is not converted', async () => {
  const documentWith = (xml: string) =>
    writeFile(join(home, 'a.docx'), zipSync({ 'word/document.xml': strToU8(`<w:p>${xml}</w:p>`) }));
  await documentWith('<w:del w:id="1"><w:delText>30</w:delText></w:del><w:ins w:id="2"><w:t>60</w:t></w:ins>');
  expect(await convertWith('Word.Application')).toBe('failed');
  expect(commands).toEqual([]);
  await documentWith('<w:insideH w:val="single"/><w:t>60</w:t>');
  expect(await convertWith('Word.Application')).toEqual(PDF);
});

test.each([
  ['numbering', '<w:lvl w:ilvl="1"><w:isLgl/><w:lvlText w:val="%1.%2"/></w:lvl>'],
  ['numbering', '<w:lvl w:ilvl="1"><w:lvlRestart w:val="0"/><w:lvlText w:val="第%2条"/></w:lvl>'],
  ['document', '<w:fldChar w:fldCharType="begin"/><w:instrText> eq \\o\\ac(○,7)</w:instrText>'],
  ['document', '<m:oMath><m:r><m:t>x</m:t></m:r></m:oMath>'],
])('LibreOffice gets no document that it would misread: %s %s', async (part, xml) => {
  failing = ['automate'];
  await writeFile(join(home, 'a.docx'), zipSync({ [`word/${part}.xml`]: strToU8(`<w:p>${xml}</w:p>`) }));
  expect(await convertWith('Word.Application')).toBe('failed');
  expect(commands).toEqual(['automate']);
});

test('without an office program, a document does not count as one that fails to convert', async () => {
  expect(await convertWith(undefined)).toBeUndefined();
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
