import { mkdtemp, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createAutoLaunch } from './auto-launch.ts';
import { ensureBrandIco } from './brand-icon.ts';
import { buildElevatedInstallerScript } from './installer.ts';
import { buildLnkIdentityScript, hasIdentity } from './notify-identity.ts';
import { encodedPowershellArgs, psLiteral } from './powershell.ts';
import { presenceScript, toastXml } from './presence-script.ts';
import { endOrphansScript, killTreeArgs, parseProcessList, processListScript } from './processes.ts';
import { findProxy, proxyScript } from './proxy.ts';
import { parseExportedText } from './registry-text.ts';
import { expandVariables } from './registry.ts';
import { tarProgram } from './runtimes.ts';
import { fileDialogScript, folderDialogScript, openPathScript, STAY_AWAKE_SCRIPT } from './scripts.ts';
import { createWindowsTerminalTools, endChildrenScript, wellKnownToolDirs } from './terminal.ts';

test('escapes all quote characters in PowerShell literals', () => {
  expect(psLiteral(`a'b‘c’d‚e‛f"$x`)).toBe(`'a''b‘‘c’’d‚‚e‛‛f"$x'`);
  const path = 'C:\\Users\\O’Brien; Remove-Item x';
  for (const script of [openPathScript(path), folderDialogScript(path), fileDialogScript(path)]) {
    expect(script).toContain(`'C:\\Users\\O’’Brien; Remove-Item x'`);
  }
});

test.each([
  ['Plain', 'C:\\Jörg\\"文档"\\'],
  ['PATH', '%A%\\文'],
  ['Number', undefined],
  ['Below', undefined],
])('reads the value %s from a registry export', (name, text) => {
  const exported = [
    '\ufeffWindows Registry Editor Version 5.00',
    '',
    '[HKEY_CURRENT_USER\\Key]',
    String.raw`"Plain"="C:\\Jörg\\\"文档\"\\"`,
    '"Path"=hex(2):25,00,41,00,25,\\',
    '  00,5c,00,87,65,00,00',
    '"Number"=dword:00000001',
    '',
    '[HKEY_CURRENT_USER\\Key\\Subkey]',
    '"Below"="x"',
  ];
  expect(parseExportedText(exported.join('\r\n'), name)).toBe(text);
});

test('uses the system tar, and the sleep blocker exits when stdin closes', () => {
  expect(tarProgram({ SystemRoot: 'D:\\Windows' })).toBe('D:\\Windows\\System32\\tar.exe');
  expect(STAY_AWAKE_SCRIPT).toMatch(/SetThreadExecutionState\(\[uint32\]2147483649\); .*ReadToEnd\(\)$/);
});

test('a terminal runs no program of the folder it opens in', () => {
  expect(createWindowsTerminalTools({ SystemRoot: 'D:\\Windows' }).resolveWorkspaceShell()).toEqual({
    program: 'D:\\Windows\\System32\\cmd.exe',
    args: ['/k', 'D:\\Windows\\System32\\chcp.com 65001>nul'],
  });
});

test('builds the commands that list and kill processes', () => {
  expect(processListScript(['node.exe', "a'b.exe"])).toBe(
    "Get-CimInstance Win32_Process -Filter 'Name=''node.exe'' OR Name=''a''''b.exe''' | " +
      'Select-Object ProcessId,ParentProcessId,CreationDate,ExecutablePath,CommandLine | ConvertTo-Json -Compress',
  );
  expect(killTreeArgs(42)).toEqual(['/pid', '42', '/t', '/f']);
  expect(endOrphansScript(42, 1700000000000)).toBe(
    "Get-CimInstance Win32_Process -Filter 'ParentProcessId=42' | " +
      'Where-Object CreationDate -ge ([DateTimeOffset]::FromUnixTimeMilliseconds(1700000000000).LocalDateTime) | ' +
      'ForEach-Object { taskkill /PID $_.ProcessId /T /F *> $null }',
  );
});

test.each([
  ['\r\n', []],
  [
    '{"ProcessId":7,"ParentProcessId":1,"ExecutablePath":null,"CommandLine":"x y"}',
    [{ pid: 7, ppid: 1, exe: '', cmd: 'x y' }],
  ],
  ['[{"ProcessId":"7"},null,{"ProcessId":8}]', [{ pid: 8, ppid: 0, exe: '', cmd: '' }]],
])('parses the process list %j', (output, entries) => {
  expect(parseProcessList(output)).toEqual(entries);
});

test('a process is no child of a later one that was given the id of its exited parent', () => {
  const started = (ProcessId: number, ParentProcessId: number, time: number) =>
    `{"ProcessId":${ProcessId},"ParentProcessId":${ParentProcessId},"CreationDate":"\\/Date(${time})\\/"}`;
  const output = `[${[started(4, 1, 1700000000500), started(8, 4, 1700000000400), started(12, 4, 1700000000600)]}]`;
  expect(parseProcessList(output).map(({ pid, ppid }) => [pid, ppid])).toEqual([
    [4, 1],
    [8, 0],
    [12, 4],
  ]);
});

test('expands variables, and leaves unknown ones', () => {
  const text = '%USERPROFILE%\\%OTHER%\\My Documents';
  expect(expandVariables(text, { USERPROFILE: 'C:\\Users\\a' })).toBe('C:\\Users\\a\\%OTHER%\\My Documents');
});

test('starts the installer elevated, with its folder as one argument', () => {
  const script = buildElevatedInstallerScript('C:\\Users\\O’Brien\\Setup 1.exe', ['/UPDATE', '/INSTDIR=D:\\My Apps\\']);
  expect(script).toContain("$start.FileName='C:\\Users\\O’’Brien\\Setup 1.exe'");
  // A single backslash would escape the closing quote.
  expect(script).toContain(`$start.Arguments='"/UPDATE" "/INSTDIR=D:\\My Apps\\\\"'`);
  expect(script).toContain("$start.Verb='runas'");
  expect(Buffer.from(encodedPowershellArgs(script).at(-1)!, 'base64').toString('utf16le')).toBe(script);
});

const IDENTITY = { appId: 'com.example', activatorId: '{8F3B9C21-0000-0000-0000-000000000000}', name: 'PelvoDevu' };

test('the shortcut launches the application and sets its identity properties', () => {
  const script = buildLnkIdentityScript({
    shortcutPath: 'C:\\Users\\O’Brien\\PelvoDevu.lnk',
    launch: ['C:\\My Apps\\node.exe', 'C:\\My Apps\\main.js'],
    aumid: IDENTITY.appId,
    displayName: IDENTITY.name,
    iconPath: 'C:\\a.ico',
    toastClsid: IDENTITY.activatorId,
  });
  const [, steps] = script.split("\n'@\n");
  expect(steps!.split('\n')).toEqual([
    "$null=New-Item -ItemType Directory -Force -Path 'C:\\Users\\O’’Brien'",
    '$link=New-Object IdentityLink',
    `$link.Point('C:\\My Apps\\node.exe','"C:\\My Apps\\main.js"','C:\\My Apps','PelvoDevu')`,
    "$link.SetIcon('C:\\a.ico')",
    "$link.SetProperty('9F4C2855-9F79-4B39-A8D0-E1D42DE1D5F3',5,'com.example')",
    "$link.SetProperty('9F4C2855-9F79-4B39-A8D0-E1D42DE1D5F3',4,'PelvoDevu')",
    "$link.SetProperty('9F4C2855-9F79-4B39-A8D0-E1D42DE1D5F3',3,'C:\\a.ico,0')",
    "$link.SetProperty('9F4C2855-9F79-4B39-A8D0-E1D42DE1D5F3',26,'{8F3B9C21-0000-0000-0000-000000000000}')",
    "$link.SetProperty('F29F85E0-4FF9-1068-AB91-08002B27B3D9',2,'PelvoDevu')",
    "$link.Save('C:\\Users\\O’’Brien\\PelvoDevu.lnk')",
  ]);
});

test('a shortcut is written again only if one of its texts would change', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'shortcut-'));
  const shortcut = {
    shortcutPath: join(dir, 'PelvoDevu.lnk'),
    launch: ['C:\\conhost.exe', '--headless', 'C:\\我的 Apps\\node.exe'],
    aumid: IDENTITY.appId,
    displayName: IDENTITY.name,
    iconPath: 'C:\\a.ico',
    toastClsid: IDENTITY.activatorId,
  };
  expect(await hasIdentity(shortcut)).toBe(false);
  const texts = [
    '"--headless" "C:\\我的 Apps\\node.exe"',
    'com.example',
    'PelvoDevu',
    'C:\\a.ico',
    IDENTITY.activatorId,
  ];
  // An odd offset, as texts are not aligned in such a file.
  await writeFile(shortcut.shortcutPath, Buffer.from(`L${texts.join('\0')}`, 'utf16le').subarray(1));
  expect(await hasIdentity(shortcut)).toBe(true);
  expect(await hasIdentity({ ...shortcut, launch: ['C:\\conhost.exe', 'D:\\node.exe'] })).toBe(false);
  expect(await hasIdentity({ ...shortcut, iconPath: 'C:\\b.ico' })).toBe(false);
  await rm(dir, { recursive: true });
});

test('escapes notification text, and the tray script fits on a command line', () => {
  expect(toastXml({ title: 'a & b', body: '<audio silent="true"/>\u0000\ud800', key: 'c"1' })).toBe(
    '<toast launch="c&quot;1"><visual><binding template="ToastGeneric"><text>a &amp; b</text>' +
      '<text>&lt;audio silent=&quot;true&quot;/&gt;</text></binding></visual></toast>',
  );
  const script = presenceScript({ ...IDENTITY, iconPath: 'C:\\O’Brien\\a.png', trayMenu: [{ label: "It's" }] });
  expect(script).toContain("FromFile('C:\\O’’Brien\\a.png')");
  expect(script).toContain("$menu.Items.Add('It''s').add_Click({[Desktop]::Report('menu 0')})");
  const args = encodedPowershellArgs(script);
  expect(args.join(' ').length).toBeLessThan(32_000);
  // Virus scanners distrust the switch, which only concerns script files.
  expect(args).not.toContain('-ExecutionPolicy');
});

test('converts a PNG to ICO, copies an ICO unchanged and refreshes a stale icon', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'icon-'));
  const source = join(dir, 'source');
  const png = Buffer.alloc(40, 7);
  Buffer.from('89504e470d0a1a0a', 'hex').copy(png);
  png.writeUInt32BE(300, 16);
  png.writeUInt32BE(200, 20);
  await writeFile(source, png);
  const icon = await readFile((await ensureBrandIco(source, dir))!);
  expect(icon.subarray(0, 22).toString('hex')).toBe(
    '000001000100' + '00c8' + '0000' + '0100' + '2000' + '28000000' + '16000000',
  );
  expect(icon.subarray(22)).toEqual(png);

  await writeFile(source, icon.subarray(0, 30));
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
  [true, 'socks=one:1080', 'https://a.test', undefined],
  [false, 'proxy:7890', 'https://a.test', undefined],
  [true, 'proxy:7890', 'https://files.corp.test', undefined],
  [true, 'proxy:7890', 'https://corp.test.other', 'http://proxy:7890'],
  [true, 'proxy:7890', 'http://10.1.2.3', undefined],
  [true, 'proxy:7890', 'http://intranet', undefined],
  [true, 'proxy:7890', 'http://127.0.0.1:80', undefined],
])('with the system proxy %s %s, %s goes through %s', (isEnabled, server, url, expected) => {
  const exceptions = '*.corp.test;10.*;<local>';
  expect(findProxy({ isEnabled, server, exceptions, script: undefined }, url)).toBe(expected);
});

test('passes only the origin to the PAC lookup', () => {
  expect(proxyScript("wss://a.test/path'?key=secret")).toContain("[Uri]'https://a.test'");
});

test('kills the children of a shell except its console host', () => {
  expect(endChildrenScript(42)).toBe(
    "Get-CimInstance Win32_Process -Filter 'ParentProcessId=42 AND Name<>''conhost.exe''' | " +
      'ForEach-Object { taskkill /PID $_.ProcessId /T /F *> $null }',
  );
});

test('skips tool folders whose base variable is blank', () => {
  const dirs = wellKnownToolDirs({ LOCALAPPDATA: ' ', APPDATA: 'D:\\Roaming' }, 'C:\\Users\\a');
  expect(dirs).toHaveLength(7);
  expect(dirs).toContain('D:\\Roaming\\npm');
});

test('auto-launch uses the Run key and respects a Task Manager override', async () => {
  const version = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion';
  const run = `${version}\\Run`;
  const approved = `${version}\\Explorer\\StartupApproved\\Run`;
  const values = new Map([[approved, '    pelvoDevu    REG_BINARY    0300000012AB']]);
  const registry = async ([action, key, ...rest]: string[]) => {
    if (action === 'add') values.set(key!, `    ${rest.join(' ')}`);
    const stdout = values.get(key!);
    if (action === 'delete') values.delete(key!);
    return { code: stdout === undefined ? 1 : 0, stdout: stdout ?? '', stderr: '' };
  };
  const autoLaunch = createAutoLaunch(registry);
  const entry = { id: 'pelvoDevu', name: 'PelvoDevu', launch: ['C:\\My Apps\\node.exe', 'main.js'] };
  await autoLaunch.setEnabled(entry, false);
  expect(await autoLaunch.isEnabled(entry)).toBe(false);

  await autoLaunch.setEnabled(entry, true);
  expect([...values.keys()]).toEqual([run]);
  expect(values.get(run)).toMatch(/REG_SZ \/d ".*\\conhost.exe" "--headless" "C:\\My Apps\\node.exe" "main.js" \/f$/);
  expect(await autoLaunch.isEnabled(entry)).toBe(true);
  values.set(approved, '    pelvoDevu    REG_BINARY    0300000012AB');
  expect(await autoLaunch.isEnabled(entry)).toBe(false);
  values.set(approved, '    pelvoDevu    REG_BINARY    020000000000');
  expect(await autoLaunch.isEnabled(entry)).toBe(true);

  await autoLaunch.setEnabled(entry, false);
  expect(await autoLaunch.isEnabled(entry)).toBe(false);
});
