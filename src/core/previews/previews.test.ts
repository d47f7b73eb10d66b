/*
 * Runs the preview, editor and path functions against real files in a temporary folder. Each test
 * gets a fresh `home` with the workspace `work` inside it, so files placed directly in `home` lie
 * outside the roots. The first tests cover reading and recognising content, the next ones finding
 * files by name, and the later ones saving with its conflicts, backups and refusals. Tests of
 * Windows paths pass other path rules to `FolderRules`, so they run on any system.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type * as FileSystem from 'node:fs/promises';
import {
  chmod,
  copyFile,
  mkdir,
  mkdtemp,
  readFile,
  readdir,
  rename,
  rm,
  stat,
  symlink,
  truncate,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import systemPath, { join, win32 } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FolderRules, locateNamedFile, resolveWorkspaceFilePath, searchWorkspaceFiles } from '#core/workspaces';
import { readWorkspaceEditorFile, writeWorkspaceEditorFile } from './editor-file.ts';
import type { FileScope } from './file-scope.ts';
import { OfficeReader } from './office/office-reader.ts';
import { readWorkspacePreview } from './read-preview.ts';

// Only Windows fails a rename while another program has the file open.
vi.mock('node:fs/promises', async (importOriginal) => {
  // Everything stays real, and `rename` is only wrapped, so that a single test can replace one
  // call of it.
  const real = await importOriginal<typeof FileSystem>();
  return { ...real, rename: vi.fn(real.rename) };
});

/**
 * The eight bytes of the PNG signature and two more, which is enough for detection but not a
 * complete image.
 */
const PNG = Buffer.from('89504e470d0a1a0a0000', 'hex');
/**
 * A complete `ftyp` box of 0x18 = 24 bytes: size, type, main brand, minor version and two
 * compatible brands.
 */
const HEIC = Buffer.from('\0\0\0\x18ftypheic\0\0\0\0mif1heic', 'latin1');

let home: string;
let scope: FileScope;

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'previews-'));
  await mkdir(join(home, 'work/sub'), { recursive: true });
  // `admit` lets everything pass here. A test that needs a rejection replaces it.
  scope = { folders: new FolderRules(systemPath), hostPath: join(home, 'work'), admit: async () => {} };
});
afterEach(() => rm(home, { recursive: true, force: true }));

const log = { warn: () => {} };
const put = (name: string, content: string | Buffer) => writeFile(join(home, 'work', name), content);
const failure = (error: string) => ({ ok: false, error: expect.stringContaining(error) });
/**
 * Without `content`, the expectation leaves the bytes open, which works because its users compare
 * with `toMatchObject`.
 */
const image = (mime: string, content?: Buffer) => {
  const shown = { ok: true, kind: 'image', mime };
  return content ? { ...shown, content: content.toString('base64') } : shown;
};

/** Writes a text in an old encoding, which Node.js can only read. */
function encode(label: string, text: string): Buffer {
  const decoder = new TextDecoder(label);
  const codes = new Map<string, number[]>();
  // Decodes the single bytes and pairs and keeps the reverse mapping. Counting down decides
  // between byte sequences that give the same character: the lowest lead byte wins, and a single
  // byte wins over a pair with the same lead.
  for (let lead = 0xff; lead >= 0; lead -= 1) {
    for (let trail = 0xff; trail >= 0x40; trail -= 1)
      codes.set(decoder.decode(Uint8Array.of(lead, trail)), [lead, trail]);
    codes.set(decoder.decode(Uint8Array.of(lead)), [lead]);
  }
  // A character without an entry would silently become a zero byte, so a text in the table must be
  // writable in its encoding with one or two bytes per character.
  return Buffer.from([...text].flatMap((character) => codes.get(character)!));
}

const KOREAN = '이름,금액,부서\n김민수,1200,영업부\n박지영,980,개발부\n최현우,1500,인사부';

test.each([
  ['gb18030', '姓名，金额\n张三在社会部工作，这是第一季度的报表', undefined],
  ['euc-kr', KOREAN, undefined],
  ['shift_jis', '名前,金額\nすずき,1200\nレポートを送ります', undefined],
  ['windows-1251', 'Имя;Сумма\nИван Петров;1200', '西里尔文（Windows-1251）'],
  ['windows-1251', 'Договор № 5 от 3 мая, сумма и срок оплаты', '西里尔文（Windows-1251）'],
  ['windows-1256', 'الاسم;المبلغ\nمحمد علي;1200', '阿拉伯文（Windows-1256）'],
  ['windows-1252', 'Temperatur: 25 °C\nMüller; Größe', '西欧（Windows-1252）'],
  ['big5', '姓名,金額\n這是第一季的報告，請大家看看', 'Big5'],
  ['gb18030', '啊', 'GBK'],
  ['gb18030', '姓名,年龄\n张鑫,5\n李婷,6\n王琪,7\n刘鑫磊,8', 'GBK'],
  ['gb18030', '├── src\n│   ├── a.ts\n└── b.ts', 'GBK'],
])('a text in %s is recognised: %s', async (label, text, doubtfulEncoding) => {
  // The name is the same for each encoding, so only the bytes can tell them apart.
  await put('a.csv', encode(label, text));
  // The third column is the encoding that the reply names as doubtful. Where it is undefined, the
  // reply must not name one: the long gb18030 sentence passes without a mark, while `啊` alone
  // comes back marked as GBK.
  expect(await readWorkspacePreview(scope, 'a.csv', log)).toEqual({
    ok: true,
    kind: 'text',
    content: text,
    ...(doubtfulEncoding && { doubtfulEncoding }),
  });
});

test.each<[string, string | Buffer, object]>([
  ['notes.md', '你好', { ok: true, kind: 'text', content: '你好' }],
  ['wide.txt', Buffer.from('\ufeffab', 'utf16le'), { ok: true, kind: 'text', content: '\ufeffab' }],
  ['gbk.csv', Buffer.from('d0d5c3fb2cc4eac1e4', 'hex'), { content: '姓名,年龄' }],
  ['euro.csv', Buffer.from('M\xfcller;5 \x80 \x96 7 \x80', 'latin1'), { content: 'Müller;5 € – 7 €' }],
  ['latin.txt', Buffer.from('25 °C ± 0.5 µm, naïve', 'latin1'), { content: '25 °C ± 0.5 µm, naïve' }],
  [
    'damaged.txt',
    Buffer.concat([Buffer.from('a — b — c '), Buffer.from([0xe2]), Buffer.from(' d')]),
    { content: 'a — b — c \ufffd d' },
  ],
  ['cut-gbk.log', Buffer.from('d0d5c3fb2cc4eac1e4d0', 'hex'), { content: '姓名,年龄\ufffd' }],
  ['cut.log', Buffer.from('你好你').subarray(0, 8), { content: '你好\ufffd' }],
  ['program', Buffer.from([1, 0, 0, 2]), failure('二进制文件')],
  ['a.png', PNG, image('image/png', PNG)],
  ['a.png', '', image('image/png', Buffer.alloc(0))],
  ['photo.jpg', PNG, image('image/png')],
  ['photo.jpg', HEIC, failure('HEIF/HEIC')],
  ['photo.jpg', '<svg/>', failure('扩展名与实际内容不一致')],
  ['photo.jpg', 'words', failure('可能已损坏')],
  ['a.svg', '<!-- x --><svg>&nbsp;</svg>', image('image/svg+xml', Buffer.from('<!-- x --><svg>&#160;</svg>'))],
  ['a.svg', '<!---->'.repeat(500), failure('有效的 SVG')],
  ['a.svg', 'words', failure('有效的 SVG')],
  ['a.pdf', '%PDF', { ok: true, kind: 'pdf', mime: 'application/pdf', content: 'JVBERg==' }],
])('previews %s according to its content', async (name, content, expected) => {
  await put(name, content);
  // Compares only the fields given in the row. The damaged texts show why the encoding must
  // survive one bad spot: `你好你` has 9 bytes in UTF-8, and cut to 8 it still reads as UTF-8 with
  // one replacement character at the end.
  expect(await readWorkspacePreview(scope, name, log)).toMatchObject(expected);
});

test('reads the named file only, and nothing outside the roots', async () => {
  await put('sub/plan.md', 'plan');
  // Files of the same name in a subfolder and above the workspace are there to be picked by
  // mistake. A request for the missing `gone.md` must return neither.
  await put('sub/gone.md', 'another');
  await writeFile(join(home, 'gone.md'), 'another');
  await writeFile(join(home, 'secret.md'), 'secret');
  await symlink(join(home, 'secret.md'), join(home, 'work/link.md'));
  const read = (path: string) => readWorkspacePreview(scope, path, log);
  const gone = { ok: false, error: '文件已被移动、改名或删除', isGone: true };
  // Spaces and quotes around a path are removed before it is resolved.
  expect(await read(' "sub/plan.md" ')).toMatchObject({ content: 'plan' });
  for (const path of ['gone.md', join(home, 'work/gone.md'), join(home, 'work/old/gone.md')]) {
    expect(await read(path)).toEqual(gone);
    expect(await readWorkspaceEditorFile(scope, path)).toEqual(gone);
  }
  expect(await read('sub')).toEqual(failure('不是文件'));
  expect(await read('link.md')).toEqual(failure('工作空间之外'));
  const unresolved = { ok: false, error: '无法打开该文件' };
  // All three are refused with the same message, and the reply doesn't reveal that `secret.md`
  // exists outside the roots.
  for (const path of ['../secret.md', 'https://example.com/x.md', join(home, 'secret.md')]) {
    expect(await read(path)).toEqual(unresolved);
  }
  // Also outside the roots, but with nothing on disk there, so the refusal adds `isGone`.
  expect(await read(join(home, 'none.md'))).toEqual({ ...unresolved, isGone: true });
  const admit = async (path: string) => {
    if (path.includes('plan')) throw new Error('rejected');
  };
  // An error from `admit` reaches the caller as a rejection and isn't turned into a refusal.
  await expect(readWorkspacePreview({ ...scope, admit }, 'sub/plan.md', log)).rejects.toThrow('rejected');
});

test("an agent's words find a file in any folder, but a path on this computer only its own file", async () => {
  const work = join(home, 'work');
  await mkdir(join(work, 'sub/docs'));
  for (const name of ['plan.md', 'sub/plan.md', 'sub/docs/notes.md', 'sub/notes.md']) await put(name, name);
  const find = (text: string, used?: string[]) => locateNamedFile(scope.folders, work, text, used);
  const locate = async (text: string, used?: string[]) => (await find(text, used))?.path;
  // Two entries are traps: the web address ends in `/notes.md` but is no file, and `my-notes.md`
  // ends in the same letters but is another name.
  const delivered = ['https://example.com/notes.md', 'sub/docs/notes.md', join(work, 'sub/my-notes.md')];
  // The file in the workspace folder itself wins over a delivered one in a subfolder.
  expect(await locate('plan.md', [join(work, 'sub/plan.md')])).toBe(join(work, 'plan.md'));
  // Two files have this name, and the one nearer to the workspace folder is taken.
  expect(await locate('notes.md')).toBe(join(work, 'sub/notes.md'));
  // No `docs` folder contains a `plan.md`, so the path is returned as written instead of leading
  // to `sub/plan.md`.
  expect(await locate('docs/plan.md')).toBe(join(work, 'docs/plan.md'));
  // A delivered file may be renamed since, and another one has its name.
  expect(await locate('notes.md', delivered)).toBe(join(work, 'sub/docs/notes.md'));
  expect(await locate('./docs/notes.md', delivered)).toBe(join(work, 'sub/docs/notes.md'));
  expect(await locate('notes.md', [...delivered, join(work, 'notes.md')])).toBe(join(work, 'notes.md'));
  // A full path is taken literally, even if no file is there and a delivered file has the same
  // name.
  expect(await locate(join(work, 'notes.md'), delivered)).toBe(join(work, 'notes.md'));
  expect(await locate('../plan.md')).toBeUndefined();
  const isGuess = async (text: string, used?: string[]) => (await find(text, used))?.isGuess ?? false;
  // A name found by searching counts as a guess. One matching delivered file, or a file exactly
  // where the text says, does not.
  expect([await isGuess('notes.md'), await isGuess('notes.md', delivered), await isGuess('plan.md')]).toEqual([
    true,
    false,
    false,
  ]);
  // Two delivered files match, so the choice is a guess again.
  expect(await isGuess('notes.md', ['sub/notes.md', 'sub/docs/notes.md'])).toBe(true);
});

test.each(['예산안.md', 'Prüfung.docx', 'レポート.xlsx'])(
  'a file from a Mac is found by its name: %s',
  async (name) => {
    const work = join(home, 'work');
    // NFD splits a letter such as `ü` into a base letter and a mark. The name on disk then differs
    // in its bytes from the composed name that is searched for.
    const onDisk = join(work, 'sub', name.normalize('NFD'));
    await writeFile(onDisk, '');
    for (const text of [name, `sub/${name}`, join(work, 'sub', name)]) {
      expect(await locateNamedFile(scope.folders, work, text)).toMatchObject({ path: onDisk });
    }
    // The three composed characters are fewer than the same characters on disk, so the search has
    // to normalise both sides. The result keeps the spelling on disk, because that is the path
    // which opens.
    const found = await searchWorkspaceFiles(scope.folders, work, name.slice(0, 3).toLowerCase());
    expect(found).toMatchObject({ ok: true, entries: [{ path: onDisk }] });
  },
);

test('a workbook over the limit is refused before it is read', async () => {
  await put('large.xlsx', '');
  // Sets the size without writing 51 MiB of content, which suffices because the size comes from
  // `stat`.
  await truncate(join(home, 'work/large.xlsx'), 51 * 1024 * 1024);
  const encodeOfficePreview = vi.fn();
  // Without a client, conversion is off. The raw bytes would go straight to this encoder, so its
  // not being called shows that the refusal came first.
  const reader = new OfficeReader({ encoder: { encodeOfficePreview }, logOfficePreview: () => {} });
  const request = { startedAt: performance.now(), signal: new AbortController().signal };
  expect(await reader.readWorkspaceOfficePreview(scope, 'large.xlsx', request)).toEqual(failure('表格过大'));
  expect(encodeOfficePreview).not.toHaveBeenCalled();
});

test('an editor can only overwrite the version that it read', async () => {
  await put('a.docx', 'one');
  // A backup must not be readable by more users than the document, so its mode is compared with
  // this one below.
  await chmod(join(home, 'work/a.docx'), 0o600);
  const read = await readWorkspaceEditorFile(scope, 'a.docx');
  if (!read.ok) throw new Error(read.error);
  const save = (text: string, more: object) =>
    writeWorkspaceEditorFile(scope, 'a.docx', { base64: Buffer.from(text).toString('base64'), ...more });
  const file = join(home, 'work/a.docx');
  const saved = await save('two', { expectedMtimeMs: read.mtimeMs, backup: true });
  expect(saved).toEqual({ ok: true, mtimeMs: (await stat(file)).mtimeMs, backupPath: `${file}.bak` });
  if (process.platform !== 'win32') expect((await stat(`${file}.bak`)).mode & 0o777).toBe(0o600);
  // Still passes the time from the first read, which the previous save has made outdated. The
  // refused save leaves both the file and its backup as they were.
  expect(await save('three', { expectedMtimeMs: read.mtimeMs })).toMatchObject({
    conflict: true,
    ...failure('外部修改'),
  });
  expect([await readFile(file, 'utf8'), await readFile(`${file}.bak`, 'utf8')]).toEqual(['two', 'one']);

  // What somebody else has saved outlives the later saves of who has overwritten it.
  await put('a.docx', 'theirs');
  // Without `expectedMtimeMs` the save goes ahead over the foreign text, which is kept under a
  // numbered name instead of replacing `a.docx.bak`.
  const overwritten = await save('three', { backup: true });
  const kept = join(home, 'work/a (1).docx.bak');
  expect(overwritten).toMatchObject({ ok: true, backupPath: kept });
  // This save replaces the editor's own version, so `three` goes to the usual backup and the
  // numbered copy isn't touched.
  await save('four', { expectedMtimeMs: overwritten.ok && overwritten.mtimeMs, backup: true });
  expect([await readFile(kept, 'utf8'), await readFile(`${file}.bak`, 'utf8')]).toEqual(['theirs', 'three']);
  // `onlyBackup` leaves the document at `four`. `usual` overwrites `a.docx.bak`, while `lasting`
  // takes the next free number, here 2 because 1 holds the foreign text.
  for (const onlyBackup of ['usual', 'lasting']) await save(onlyBackup, { onlyBackup });
  const copies = ['a.docx', 'a.docx.bak', 'a (2).docx.bak'].map((name) => readFile(join(home, 'work', name), 'utf8'));
  expect(await Promise.all(copies)).toEqual(['four', 'usual', 'lasting']);
  await rm(file);
  // With an expected version, a missing file is a conflict. Without one, the next save creates the
  // file and reports no backup, as there was nothing to copy.
  expect(await save('four', { expectedMtimeMs: 1 })).toMatchObject({ conflict: true, ...failure('已不存在') });
  expect(await save('four', { backup: true })).toEqual({ ok: true, mtimeMs: expect.any(Number) });
});

/**
 * Builds a zip archive with just the part that carries the mark, not a document that Word could
 * open.
 */
const customProperties = (value: string) =>
  zipSync({
    'docProps/custom.xml': strToU8(
      `<Properties><property fmtid="{D5}" pid="2" name="_MarkAsFinal"><vt:bool>${value}</vt:bool></property></Properties>`,
    ),
  });

// Only the administrator can act as somebody else, who may not change everything.
test.runIf(process.getuid?.() === 0).each([
  ['is write-protected', 'one', 0o444, '文件是只读的'],
  ['belongs to somebody else', 'one', 0o644, '没有权限修改这个文件'],
  ['is marked as final', customProperties('true'), 0o666, '文件已标记为最终状态'],
  ['is no longer marked as final', customProperties('false'), 0o666, undefined],
])('a file that %s is opened as such', async (_state, content, mode, readOnly) => {
  // `mkdtemp` creates a folder that only its owner can enter, so the other user needs access
  // first. With the workspace open to everybody too, only the file's own mode or mark can make it
  // read-only.
  await chmod(home, 0o777);
  await chmod(join(home, 'work'), 0o777);
  const file = join(home, 'work/a.docx');
  await writeFile(file, content);
  await chmod(file, mode);
  process.seteuid!(65_534);
  // Started as one promise, so that `finally` restores the user even if a call rejects. Otherwise
  // the checks and the cleanup would run without the administrator's rights.
  const answers = (async () => [
    await readWorkspaceEditorFile(scope, 'a.docx'),
    mode !== 0o666 && (await writeWorkspaceEditorFile(scope, 'a.docx', { base64: 'eA==', backup: true })),
  ])();
  const [read, saved] = await answers.finally(() => process.seteuid!(0));
  expect(read).toEqual({ ok: true, content: expect.any(String), mtimeMs: expect.any(Number), readOnly });
  expect(saved).toEqual(mode !== 0o666 && { ok: false, error: `${readOnly}，无法保存` });
  // The open folder would allow a new file to be renamed over the protected one. The listing and
  // the content show that this didn't happen and that neither a backup nor a temporary file was
  // left.
  expect([await readdir(join(home, 'work')), await readFile(file)]).toEqual([['a.docx', 'sub'], Buffer.from(content)]);
});

// Linux only refuses to write to a program that is running.
test.runIf(process.platform === 'linux')('a file that another program holds can be edited', async () => {
  const file = join(home, 'work/a.docx');
  // A copy is run, so the test holds its own file and not the system's program.
  await copyFile('/bin/sleep', file);
  const holder = spawn(file, ['60']);
  // Waits until the program has started, because the file isn't held before that.
  await once(holder, 'spawn');
  expect(await readWorkspaceEditorFile(scope, 'a.docx')).not.toHaveProperty('readOnly');
  holder.kill();
});

test('a program that changes the file while a save waits for it is not overwritten', async () => {
  await put('a.docx', 'one');
  // `utimes` counts in seconds, so 1 becomes the 1000 ms that the save expects.
  await utimes(join(home, 'work/a.docx'), 1, 1);
  // Only the next rename is replaced: another program's text lands in the file, and the rename
  // fails as if the file were in use. The version check made before it is outdated by then, so the
  // save must notice the change before it tries again.
  vi.mocked(rename).mockImplementationOnce(async () => {
    await put('a.docx', 'outside');
    throw Object.assign(new Error('in use'), { code: 'EPERM' });
  });
  const saved = await writeWorkspaceEditorFile(scope, 'a.docx', { base64: 'eA==', expectedMtimeMs: 1000 });
  expect(saved).toMatchObject({ conflict: true, ...failure('外部修改') });
  expect(await readFile(join(home, 'work/a.docx'), 'utf8')).toBe('outside');
  // No temporary file may remain after the conflict.
  expect(await readdir(join(home, 'work'))).toEqual(['a.docx', 'sub']);
});

test("a save goes through the system's own replacement, and succeeds if that fails", async () => {
  const file = join(home, 'work/a.docx');
  await put('a.docx', 'one');
  // Plays the system's replacement with two renames: the old file becomes the backup, then the new
  // one takes its place. It throws if the file doesn't exist, as it does after the removal below.
  const replace = vi.fn(async (path: string, replacement: string, backup?: string) => {
    if (!(await stat(path).catch(() => undefined))) throw new Error('no such file');
    await rename(path, backup!);
    await rename(replacement, path);
  });
  const save = (text: string) => {
    const request = { base64: Buffer.from(text).toString('base64'), backup: true };
    return writeWorkspaceEditorFile(scope, 'a.docx', request, replace);
  };
  const saved = await save('two');
  // The backup path given to the replacement must be the one that the save reports to its caller.
  expect(replace).toHaveBeenCalledWith(file, expect.any(String), saved.ok && saved.backupPath);
  await rm(file);
  expect(await save('three')).toMatchObject({ ok: true });
  expect(await readFile(file, 'utf8')).toBe('three');
  // The first save kept `one` under a numbered name. The second found no file, so it adds no
  // backup.
  expect(await readdir(join(home, 'work'))).toEqual(['a (1).docx.bak', 'a.docx', 'sub']);
});

test('a file whose name is almost as long as the system allows can be saved', async () => {
  // Each of these characters takes 3 bytes in UTF-8, so the name has 80 × 3 + 5 = 245 bytes. With
  // the usual limit of 255, a temporary name that appends a long suffix would fail.
  const name = `${'汇'.repeat(80)}.docx`;
  await put(name, 'one');
  expect(await writeWorkspaceEditorFile(scope, name, { base64: 'eA==' })).toMatchObject({ ok: true });
});

// Node.js decodes Base64 leniently: it skips unknown characters and doesn't reject a wrong length
// or padding. Each of these texts would therefore write something shortened, empty or altered if
// it weren't checked beforehand.
test.each([
  ['====', '写入内容为空'],
  ['!?', '写入内容为空'],
  ['data:text/plain;base64,eA==', '写入失败'],
  ['eA==eA==', '写入失败'],
  ['eHh4e', '写入失败'],
])('saving the content %s touches nothing', async (base64, error) => {
  await put('sub/a.docx', 'one');
  expect(await writeWorkspaceEditorFile(scope, 'sub/a.docx', { base64, backup: true })).toEqual({ ok: false, error });
  // The backup was requested too, so this also shows that the content is checked before a backup
  // is made.
  expect(await readdir(join(home, 'work/sub'))).toEqual(['a.docx']);
  expect(await readFile(join(home, 'work/sub/a.docx'), 'utf8')).toBe('one');
});

test('a save says that the folder was renamed', async () => {
  await put('sub/a.docx', 'one');
  await rename(join(home, 'work/sub'), join(home, 'work/other'));
  // The folder is missing as well as the file, and the message must name the folder.
  expect(await writeWorkspaceEditorFile(scope, 'sub/a.docx', { base64: 'eA==' })).toMatchObject({
    error: expect.stringContaining('文件夹已被移动、改名或删除'),
  });
});

test('never writes through a symlink that points outside the roots', async () => {
  const outside = join(home, 'outside.txt');
  await writeFile(outside, 'mine');
  await symlink(outside, join(home, 'work/link.txt'));
  // A link to a folder needs a check of its own: `up/new.txt` doesn't exist yet, so only the real
  // path of its parent folder shows that it lies outside.
  await symlink(home, join(home, 'work/up'));
  await put('a.txt', 'one');
  // The usual backup name is itself a link to the outside. Writing the backup through it would
  // overwrite `outside.txt`.
  await symlink(outside, join(home, 'work/a.txt.bak'));
  for (const path of ['link.txt', 'up/outside.txt', 'up/new.txt', '../outside.txt']) {
    expect(await writeWorkspaceEditorFile(scope, path, { base64: 'eA==' })).toEqual(failure('路径越界或无效'));
  }
  const { mtimeMs } = await stat(join(home, 'work/a.txt'));
  await writeWorkspaceEditorFile(scope, 'a.txt', { base64: 'eA==', backup: true, expectedMtimeMs: mtimeMs });
  // The answer of the save isn't checked, since only the file outside matters here.
  expect(await readFile(outside, 'utf8')).toBe('mine');
});

test.each([
  ['C:\\ws\\a.txt', 'C:\\ws\\a.txt'],
  ['/a.txt', 'C:\\ws\\a.txt'],
  ['sub\\..\\a.txt', undefined],
  ['\\\\nas\\home\\a.txt', undefined],
  ['/mnt/d/proj/x.md', 'D:\\proj\\x.md'],
  ['/d/proj/x.md', 'D:\\proj\\x.md'],
  ['/mnt/e/x.md', 'C:\\ws\\mnt\\e\\x.md'],
  ['file:///C:/ws/%E4%B8%80.txt', 'C:\\ws\\一.txt'],
  ['C:\\other\\a.txt', undefined],
  ['a.txt', 'E:\\a.txt', 'E:\\'],
  ['E:\\sub\\a.txt', 'E:\\sub\\a.txt', 'E:\\'],
  ['a.txt', '\\\\nas\\home\\ws\\a.txt', '\\\\nas\\home\\ws'],
  ['//NAS/home/ws/a.txt', '\\\\NAS\\home\\ws\\a.txt', '\\\\nas\\home\\ws'],
  ['\\\\nas\\home\\other\\a.txt', undefined, '\\\\nas\\home\\ws'],
])('on Windows %s resolves to %s', (text, expected, project = 'C:\\ws') => {
  // The third column replaces the project folder, and `D:\proj` is an extra root throughout. That
  // is why `/mnt/d/proj/x.md` becomes a path on drive D, while `/mnt/e/x.md`, with no root on E,
  // is taken as a folder inside the project.
  expect(resolveWorkspaceFilePath(new FolderRules(win32), project, text, ['D:\\proj'])).toBe(expected);
});

test('on Windows a path as Git Bash writes it is on its drive, unless the project has such a file', async () => {
  // Windows rules read the text, but `join` stays the one of the system running the test, so that
  // the temporary folder's paths lead to real files.
  const folders = new FolderRules({ ...win32, join });
  const work = join(home, 'work');
  await mkdir(join(work, 'c'));
  await put('c/main.c', '');
  const locate = async (text: string) => (await locateNamedFile(folders, work, text))?.path;
  // `/c/main.c` could also mean `C:\main.c`. The existing file in the project's folder `c`
  // decides.
  expect(await locate('/c/main.c')).toBe(join(work, 'c/main.c'));
  expect(await locate('/c/Users/me/报告.docx')).toBe('C:\\Users\\me\\报告.docx');
  // A network path outside the project isn't resolved at all.
  expect(await locate('\\\\host\\share\\a.docx')).toBeUndefined();
});
