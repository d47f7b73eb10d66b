/*
 * Runs the warming service on a real temporary folder, with the conversion, the web check and the
 * log replaced by closures over shared variables. These are set anew before each test, and a test
 * changes `roots` or `convert` to set its scene. The service reads both when it needs them, so a
 * change also works between two rounds. Rounds are driven by calling `refresh` directly, not by
 * the timer, and the assertions look at the collected file names or the last log line.
 */
import { writeFileSync } from 'node:fs';
import { mkdir, mkdtemp, realpath, rm, symlink, truncate, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import systemPath, { basename, dirname, join, win32 } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { FolderRules } from '#core/workspaces';
import type { ConversionOutcome } from '#shared/files/office-messages';
import { canonicalizeRoots } from './roots.ts';
import { DocxWarmService } from './warm-service.ts';

let home: string;
let roots: string[];
let converted: string[];
let lines: string[];
let convert: (file: string) => Promise<ConversionOutcome>;
let service: DocxWarmService;

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'warming-'));
  [roots, converted, lines] = [[home], [], []];
  convert = async () => 'converted';
  service = new DocxWarmService({
    folders: new FolderRules(systemPath),
    roots: async () => roots,
    convert(file) {
      converted.push(basename(file));
      // Here `convert` is the outer variable and not this method, so a test can replace it after
      // the service is built.
      return convert(file);
    },
    isFromWeb: async (file) => file.endsWith('.web.docx'),
    log: (line) => lines.push(line),
  });
});
afterEach(async () => {
  service.stop();
  await rm(home, { recursive: true, force: true });
});

/**
 * Creates empty files. Their size of 0 keeps them clear of the queue's check for cloud-only
 * content, which needs a size above 0.
 */
async function put(...names: string[]): Promise<void> {
  for (const name of names) {
    await mkdir(dirname(join(home, name)), { recursive: true });
    await writeFile(join(home, name), '');
  }
}

async function round(): Promise<string> {
  await service.refresh();
  // After a walk the last line is normally `warm-round`; a paused round ends with
  // `roots-refresh-complete`.
  return lines.at(-1)!;
}

test('merges duplicate and nested roots', () => {
  const given = ['d:\\data\\Docs', 'D:\\Data', ' ', 'd:\\DATA\\', 'D:\\Data2'];
  expect(canonicalizeRoots(new FolderRules(win32), given)).toEqual({ roots: ['D:\\Data', 'D:\\Data2'], merged: 2 });
});

test('warms each version of a document once, and retries a failed one', async () => {
  // The root is level 0, so the eighth `d` is level 8, the last one that is walked. `deeper.docx`
  // lies on level 9 and is left out.
  const deep = 'd/'.repeat(8);
  await put('x/A.DOCM', 'x/bad.docx', `${deep}deep.docx`, `${deep}d/deeper.docx`, '~$a.docx', 'b.doc', '.git/c.docx');
  convert = async (file) => (file.endsWith('bad.docx') ? 'failed' : 'converted');
  await round();
  expect(converted.splice(0).toSorted()).toEqual(['A.DOCM', 'bad.docx', 'deep.docx']);
  // The new mtime makes `deep.docx` another version, `A.DOCM` is skipped as warmed, and `bad.docx`
  // is tried again because a failure isn't remembered.
  await utimes(join(home, deep, 'deep.docx'), 1, 1);
  expect(await round()).toContain('docx=3 warmedSkips=1 hits=0 converted=1 failed=1');
});

test.runIf(process.platform === 'linux')('a document whose content is only in the cloud stays there', async () => {
  await put('local.docx', 'online.docx');
  await writeFile(join(home, 'local.docx'), 'content');
  // Like such a document, it has a size but takes no space.
  await truncate(join(home, 'online.docx'), 5000);
  await round();
  expect(converted).toEqual(['local.docx']);
});

test('a document from the web waits until the user opens it', async () => {
  await put('own.docx', 'stranger.web.docx');
  expect(await round()).toContain('skipped=1');
  expect(converted).toEqual(['own.docx']);
});

test('the walk waits for room in the queue instead of dropping documents', async () => {
  // 80 documents exceed the queue's capacity of 32, so the walk has to wait for conversions to
  // make room.
  await put(...Array.from({ length: 80 }, (_, index) => `x/${index}.docx`));
  convert = () => new Promise((resolve) => setTimeout(resolve, 1, 'hit'));
  expect(await round()).toContain('hits=80');
});

test('a document that changes during its conversion is warmed again by the next round', async () => {
  await put('a.docx');
  convert = async (file) => {
    // Changes the file only during the first conversion. The queue remembers the mtime it read
    // before converting, so the next round sees a different version.
    if (converted.length === 1) await utimes(file, 1, 1);
    return 'converted';
  };
  await round();
  expect(await round()).toContain('warmedSkips=0 hits=0 converted=1');
});

test('warms a document under its real path if the folder is reached through a link', async () => {
  await put('real/a.docx');
  await symlink(join(home, 'real'), join(home, 'link'));
  roots = [join(home, 'link')];
  const files: string[] = [];
  convert = async (file) => (files.push(file), 'converted');
  await round();
  expect(files).toEqual([await realpath(join(home, 'real', 'a.docx'))]);
});

test('leaves out a root that failed twice, until the roots change', async () => {
  roots = [join(home, 'gone')];
  await round();
  // The second round still tries the root, since one failure is below the threshold of two. Only
  // the third round leaves it out, although the folder exists by then.
  expect(await round()).toContain('rootsUnavailable=0 rootsSkipped=1');
  await put('gone/a.docx');
  expect(await round()).toContain('rootsUnavailable=1');
  roots.push(join(home, 'other'));
  expect(await round()).toContain('converted=1');
});

test('a very large folder is not walked in every round, except if another one joins it', async () => {
  // 20,000 entries divided by the 20,000 allowed per interval give one paused round, so the walks
  // alternate with pauses.
  for (let index = 0; index < 20_000; index += 1) writeFileSync(join(home, String(index)), '');
  expect(await round()).toContain('warm-round');
  expect(await round()).toContain('roots-refresh-complete');
  expect(await round()).toContain('warm-round');
  // A sibling is used because a root inside `home` would be merged into it and leave the set of
  // roots unchanged. The change cancels the pause that the third round has just set.
  roots.push(`${home}-other`);
  expect(await round()).toContain('warm-round');
});

test('converts nothing more once it is stopped', async () => {
  await put(...Array.from({ length: 40 }, (_, index) => `${index}.docx`));
  // Stopping inside the first conversion clears the pending files and wakes a waiting walk, which
  // then adds nothing.
  convert = async () => (service.stop(), 'converted');
  await round();
  expect(converted).toHaveLength(1);
});
