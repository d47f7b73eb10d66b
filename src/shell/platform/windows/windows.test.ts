import { expect, test } from 'vitest';
import { buildElevatedInstallerScript, elevationArgs } from './installer.ts';
import { psLiteral } from './powershell.ts';
import { killTreeArgs, parseProcessList, processListScript } from './processes.ts';
import { findProxy, hasProxyScript, proxyScript } from './proxy.ts';
import { expandVariables, parseRegistryValue } from './registry.ts';
import { fileDialogScript, folderDialogScript, openPathScript, SEAL_SCRIPT, UNSEAL_SCRIPT } from './scripts.ts';
import { endChildrenScript, wellKnownToolDirs } from './terminal.ts';

test('no quote of a path ends its PowerShell text', () => {
  expect(psLiteral(`a'b‘c’d‚e‛f"$x`)).toBe(`'a''b‘‘c’’d‚‚e‛‛f"$x'`);
  const path = 'C:\\Users\\O’Brien; Remove-Item x';
  for (const script of [openPathScript(path), folderDialogScript(path), fileDialogScript(path)]) {
    expect(script).toContain(`'C:\\Users\\O’’Brien; Remove-Item x'`);
  }
});

test('secrets travel on the standard input', () => {
  for (const script of [SEAL_SCRIPT, UNSEAL_SCRIPT]) expect(script).toContain('[Console]::In.ReadToEnd()');
  expect(SEAL_SCRIPT).toContain("::Protect($data,$null,'CurrentUser')");
  expect(UNSEAL_SCRIPT).toContain("::Unprotect($data,$null,'CurrentUser')");
});

test('processes are asked for by name', () => {
  expect(processListScript(['node.exe', "a'b.exe"])).toBe(
    "Get-CimInstance Win32_Process -Filter 'Name=''node.exe'' OR Name=''a''''b.exe''' | " +
      'Select-Object ProcessId,ParentProcessId,ExecutablePath,CommandLine | ConvertTo-Json -Compress',
  );
  expect(killTreeArgs(42)).toEqual(['/pid', '42', '/t', '/f']);
});

test.each([
  ['\r\n', []],
  [
    '{"ProcessId":7,"ParentProcessId":1,"ExecutablePath":null,"CommandLine":"x y"}',
    [{ pid: 7, ppid: 1, exe: '', cmd: 'x y' }],
  ],
  ['[{"ProcessId":"7"},null,{"ProcessId":8}]', [{ pid: 8, ppid: 0, exe: '', cmd: '' }]],
])('the process list %j', (output, entries) => {
  expect(parseProcessList(output)).toEqual(entries);
});

test('registry values', () => {
  const output = '\r\nHKEY_CURRENT_USER\\Key\r\n    Personal    REG_EXPAND_SZ    %USERPROFILE%\\My Documents\r\n\r\n';
  const value = parseRegistryValue(output, 'Personal');
  expect(value).toBe('%USERPROFILE%\\My Documents');
  expect(expandVariables(value!, { USERPROFILE: 'C:\\Users\\a' })).toBe('C:\\Users\\a\\My Documents');
  expect(parseRegistryValue(output, 'Other')).toBeUndefined();
});

test('an installer is started with administrator rights and told its folder as one argument', () => {
  const script = buildElevatedInstallerScript('C:\\Users\\O’Brien\\Setup 1.exe', ['/UPDATE', '/INSTDIR=D:\\My Apps\\']);
  expect(script).toContain("$start.FileName='C:\\Users\\O’’Brien\\Setup 1.exe'");
  // A single backslash before the closing quote would take it into the argument.
  expect(script).toContain(`$start.Arguments='"/UPDATE" "/INSTDIR=D:\\My Apps\\\\"'`);
  expect(script).toContain("$start.Verb='runas'");
  expect(Buffer.from(elevationArgs(script).at(-1)!, 'base64').toString('utf16le')).toBe(script);
});

const internetSettings = (values: Record<string, string>) => {
  const lines = Object.entries(values).map(([name, value]) => `    ${name}    ${value}`);
  return ['', 'HKEY_CURRENT_USER\\Software', ...lines].join('\r\n');
};

test.each([
  ['0x1', 'proxy:7890', 'https://a.test', 'http://proxy:7890'],
  ['0x1', 'https://proxy:7890', 'https://a.test', 'https://proxy:7890'],
  ['0x1', 'http=one:80;https=two:443;ftp=three:21', 'https://a.test', 'http://two:443'],
  ['0x1', 'http=one:80;https=two:443;ftp=three:21', 'ws://a.test', 'http://one:80'],
  ['0x1', 'http=one:80', 'http://a.test', 'http://one:80'],
  ['0x1', 'socks=one:1080', 'https://a.test', undefined],
  ['0x0', 'proxy:7890', 'https://a.test', undefined],
  ['0x1', 'proxy:7890', 'https://files.corp.test', undefined],
  ['0x1', 'proxy:7890', 'https://corp.test.other', 'http://proxy:7890'],
  ['0x1', 'proxy:7890', 'http://10.1.2.3', undefined],
  ['0x1', 'proxy:7890', 'http://intranet', undefined],
  ['0x1', 'proxy:7890', 'http://127.0.0.1:80', undefined],
])('the system proxy %s %s takes %s to %s', (enabled, server, url, expected) => {
  const settings = internetSettings({
    ProxyEnable: `REG_DWORD    ${enabled}`,
    ProxyServer: `REG_SZ    ${server}`,
    ProxyOverride: 'REG_SZ    *.corp.test;10.*;<local>',
  });
  expect(findProxy(settings, url)).toBe(expected);
  expect(hasProxyScript(settings)).toBe(false);
});

test('a proxy script is asked about the host alone', () => {
  expect(hasProxyScript(internetSettings({ AutoConfigURL: 'REG_SZ    http://corp.test/proxy.pac' }))).toBe(true);
  expect(proxyScript("wss://a.test/path'?key=secret")).toContain("[Uri]'https://a.test'");
});

test('what runs in a shell ends without the console that shows it', () => {
  expect(endChildrenScript(42)).toBe(
    "Get-CimInstance Win32_Process -Filter 'ParentProcessId=42 AND Name<>''conhost.exe''' | " +
      'ForEach-Object { taskkill /PID $_.ProcessId /T /F *> $null }',
  );
});

test('tools are looked for only below folders that have a name', () => {
  const dirs = wellKnownToolDirs({ LOCALAPPDATA: ' ', APPDATA: 'D:\\Roaming' }, 'C:\\Users\\a');
  expect(dirs).toHaveLength(7);
  expect(dirs).toContain('D:\\Roaming\\npm');
});
