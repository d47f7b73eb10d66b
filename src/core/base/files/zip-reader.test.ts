/*
 * Builds small archives in memory, damages some of them byte by byte, and checks what
 * `extractArchive` throws or leaves on disk. Each test gets a fresh temporary folder through
 * `dir`, which is removed afterwards. Patched bytes stand for archives that `zipSync` wouldn't
 * write itself.
 */
import { mkdtemp, readFile, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { zipSync } from 'fflate';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { extractArchive } from './zip-reader.ts';

let dir: string;
beforeEach(async () => void (dir = await mkdtemp(join(tmpdir(), 'zip-'))));
afterEach(() => rm(dir, { recursive: true, force: true }));

const zip = (files: Record<string, string>) =>
  Buffer.from(zipSync(Object.fromEntries(Object.entries(files).map(([name, text]) => [name, Buffer.from(text)]))));
/**
 * Latin-1 maps each byte to one character, so binary data survives the round trip. `to` needs the
 * length of `from`, or the lengths and offsets stored in the archive no longer fit.
 */
const replaceBytes = (data: Buffer, from: string, to: string) =>
  Buffer.from(data.toString('latin1').replaceAll(from, to), 'latin1');

test.each([
  '../out.txt',
  'a/../../out.txt',
  '..\\out.txt',
  '/tmp/out.txt',
  'C:/out.txt',
  'a.txt:stream',
  '.. /out.txt',
])('the entry %s is refused before anything is written', async (name) => {
  await expect(extractArchive(zip({ 'a.txt': 'a', [name]: 'x' }), join(dir, 'in'))).rejects.toMatchObject({
    code: 'ZIP_UNSAFE_PATH',
  });
  // The folder is created before the archive is read, so "in" exists. The valid "a.txt" is missing
  // because all names are checked before the first write.
  expect(await readdir(dir, { recursive: true })).toEqual(['in']);
});

test('a bomb is refused whether it declares its size or lies about it', async () => {
  // The 20,000,000 bytes shrink so far that 200 times the archive's size stays below 16 MiB, which
  // leaves 16,777,216 as the limit.
  const bomb = zip({ zeros: '0'.repeat(20_000_000) });
  await expect(extractArchive(bomb, join(dir, 'a'))).rejects.toMatchObject({ code: 'ZIP_TOO_LARGE' });
  // Offset 24 of the central directory header holds the unpacked size. A declared 100 passes the
  // limit, so only the check on the stream can stop the entry.
  bomb.writeUInt32LE(100, bomb.lastIndexOf('PK\x01\x02') + 24);
  await expect(extractArchive(bomb, join(dir, 'b'))).rejects.toMatchObject({ code: 'ZIP_INVALID' });
  expect((await readFile(join(dir, 'b/zeros')).catch(() => '')).length).toBeLessThanOrEqual(100);
});

test.each([
  ['other bytes', Buffer.from('not an archive')],
  ['two entries of one name', replaceBytes(zip({ 'one.txt': '1', 'two.txt': '2' }), 'two.txt', 'one.txt')],
])('%s are no valid archive', async (_, data) => {
  await expect(extractArchive(data, dir)).rejects.toMatchObject({ code: 'ZIP_INVALID' });
});

test('an archive with a password is not called damaged', async () => {
  const data = zip({ 'SKILL.md': 'text' });
  // Bit 0 of the flags at offset 8 marks an entry as encrypted. The code is "ZIP_INVALID" for
  // damage too, so the test compares the message.
  data.writeUInt16LE(1, data.lastIndexOf('PK\x01\x02') + 8);
  await expect(extractArchive(data, dir)).rejects.toThrow('ZIP 文件有密码，请先解压');
});

test('names in GBK and with backslashes are unpacked, and ignored entries are not', async () => {
  // Four GBK bytes replace the four of "NAME". They aren't valid UTF-8, which triggers the
  // fallback.
  const data = replaceBytes(zip({ 'a\\NAME.md': 'text', litter: '' }), 'NAME', '\xd6\xd0\xce\xc4');
  await extractArchive(data, dir, { ignore: (name) => name === 'litter' });
  expect(await readdir(dir)).toEqual(['a']);
  expect(await readFile(join(dir, 'a/中文.md'), 'utf8')).toBe('text');
});
