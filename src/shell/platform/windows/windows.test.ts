/*
 * Checks the Windows helpers for quoting, program paths, shortcuts, icons, proxies and tool
 * folders. Environments and proxy settings are passed as arguments, so the results don't depend on
 * those of the machine. The tests of shortcuts and icons work on files in temporary folders, which
 * they remove at the end.
 */
import { mkdtemp, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ensureBrandIco } from './brand-icon.ts';
import { guid } from './native/com.ts';
import type { Property } from './native/property-store.ts';
import { isUpToDate } from './notify-identity.ts';
import { psLiteral } from './powershell.ts';
import { findProxy, toNoProxy } from './proxy.ts';
import { tarProgram } from './runtimes.ts';
import { createWindowsTerminalTools, wellKnownToolDirs } from './terminal.ts';

test('escapes all quote characters in PowerShell literals', () => {
  // PowerShell also accepts typographic single quotes as string delimiters, so each kind has to be
  // doubled. The double quote and `$` have no special meaning between single quotes and stay as
  // they are.
  expect(psLiteral(`a'b‘c’d‚e‛f"$x`)).toBe(`'a''b‘‘c’’d‚‚e‛‛f"$x'`);
});

test('uses the system tar', () => {
  expect(tarProgram({ SystemRoot: 'D:\\Windows' })).toBe('D:\\Windows\\System32\\tar.exe');
});

test('a terminal runs no program of the folder it opens in', () => {
  // Without `ComSpec` the shell falls back to the one below `SystemRoot`. The full path of
  // chcp.com matters as well, since cmd.exe looks for a bare name in the working folder first.
  expect(createWindowsTerminalTools({ SystemRoot: 'D:\\Windows' }).resolveWorkspaceShell()).toEqual({
    program: 'D:\\Windows\\System32\\cmd.exe',
    args: ['/k', 'D:\\Windows\\System32\\chcp.com 65001>nul'],
  });
});

const IDENTITY = { appId: 'com.example', activatorId: '{8F3B9C21-0000-0000-0000-000000000000}', name: 'PelvoDevu' };

test('a shortcut is written again only if something would change', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'shortcut-'));
  const shortcut = {
    path: join(dir, 'PelvoDevu.lnk'),
    program: 'C:\\Windows\\conhost.exe',
    arguments: '"--headless" "C:\\我的 Apps\\node.exe"',
    description: IDENTITY.name,
    iconPath: 'C:\\a.ico',
    properties: [['format', 26, guid(IDENTITY.activatorId)]] satisfies Property[],
  };
  // The file doesn't exist yet, which counts as out of date and not as an error.
  expect(await isUpToDate(shortcut)).toBe(false);
  // These bytes are no complete shortcut, only the texts in UTF-16 and the id in binary form. They
  // hold the program's folder, not its full path, and that is enough to pass.
  const texts = Buffer.from(['C:\\Windows', shortcut.arguments, IDENTITY.name, 'C:\\a.ico'].join('\0'), 'utf16le');
  const write = (id: Buffer) => writeFile(shortcut.path, Buffer.concat([Buffer.from('L'), texts, id]));
  await write(guid(IDENTITY.activatorId));
  expect(await isUpToDate(shortcut)).toBe(true);
  expect(await isUpToDate({ ...shortcut, arguments: '"D:\\node.exe"' })).toBe(false);
  // With empty arguments there is no argument text to miss, so the changed program has to make the
  // difference.
  expect(await isUpToDate({ ...shortcut, program: 'C:\\PelvoDevu\\PelvoDevu.exe', arguments: '' })).toBe(false);
  expect(await isUpToDate({ ...shortcut, iconPath: 'C:\\b.ico' })).toBe(false);
  // Earlier versions wrote the id as text, which Windows doesn't understand.
  await write(Buffer.from(IDENTITY.activatorId, 'utf16le'));
  expect(await isUpToDate(shortcut)).toBe(false);
  await rm(dir, { recursive: true });
});

test('converts a PNG to ICO, copies an ICO unchanged and refreshes a stale icon', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'icon-'));
  const source = join(dir, 'source');
  // Only the parts of a PNG that the conversion needs: the signature, then the width at byte 16
  // and the height at byte 20, both big-endian.
  const png = Buffer.alloc(40, 7);
  Buffer.from('89504e470d0a1a0a', 'hex').copy(png);
  png.writeUInt32BE(300, 16);
  png.writeUInt32BE(200, 20);
  await writeFile(source, png);
  const icon = await readFile((await ensureBrandIco(source, dir))!);
  // The ICO fields are little-endian. A width of 300 doesn't fit its single byte and becomes 0,
  // while the height of 200 is `c8`. The image size is 40 bytes (`28`), and the image starts at 22
  // (`16`), right after this header.
  expect(icon.subarray(0, 22).toString('hex')).toBe(
    '000001000100' + '00c8' + '0000' + '0100' + '2000' + '28000000' + '16000000',
  );
  expect(icon.subarray(22)).toEqual(png);

  await writeFile(source, icon.subarray(0, 30));
  // A time one minute ahead makes the source newer than the icon just written, however coarse the
  // file system's clock is.
  await utimes(source, new Date(), new Date(Date.now() + 60_000));
  expect(await readFile((await ensureBrandIco(source, dir))!)).toEqual(icon.subarray(0, 30));
  expect(await ensureBrandIco(join(dir, 'missing'), dir)).toBeUndefined();
  await rm(dir, { recursive: true });
});

test.each([
  [true, 'proxy:7890', 'https://a.test', 'http://proxy:7890'],
  [true, 'https://proxy:7890', 'https://a.test', 'https://proxy:7890'],
  [true, 'http=one:80;https=two:443;ftp=three:21', 'https://a.test', 'http://two:443'],
  [true, 'http=one:80;https=two:443;ftp=three:21', 'ws://a.test', 'http://one:80'],
  [true, 'http=one:80', 'http://a.test', 'http://one:80'],
  [true, 'one:80;two:81', 'https://a.test', 'http://one:80'],
  [true, 'socks=one:1080', 'https://a.test', undefined],
  [false, 'proxy:7890', 'https://a.test', undefined],
  [true, 'proxy:7890', 'https://files.corp.test', undefined],
  [true, 'proxy:7890', 'https://corp.test.other', 'http://proxy:7890'],
  [true, 'proxy:7890', 'http://10.1.2.3', undefined],
  [true, 'proxy:7890', 'http://intranet', undefined],
  [true, 'proxy:7890', 'http://127.0.0.1:80', undefined],
])('with the system proxy %s %s, %s goes through %s', (isEnabled, server, url, expected) => {
  const exceptions = '*.corp.test;10.*;<local>';
  expect(findProxy({ isEnabled, server, exceptions }, url)).toBe(expected);
});

test('other programs get the exceptions that they can understand', () => {
  const exceptions = '*.corp.test; git.test;10.*;192.168.*.*;172.16.5.*;https://a.test;a*b.test;<local>;';
  // Each fixed number of an address counts 8 bits, so `172.16.5.*` becomes a /24. A scheme is
  // removed, and `a*b.test` and `<local>` are left out.
  expect(toNoProxy(exceptions)).toBe('.corp.test,git.test,10.0.0.0/8,192.168.0.0/16,172.16.5.0/24,a.test');
});

test('skips tool folders whose base variable is blank', () => {
  const dirs = wellKnownToolDirs({ LOCALAPPDATA: ' ', APPDATA: 'D:\\Roaming' }, 'C:\\Users\\a');
  // Of nine folders, the two below LOCALAPPDATA are dropped.
  expect(dirs).toHaveLength(7);
  expect(dirs).toContain('D:\\Roaming\\npm');
});
