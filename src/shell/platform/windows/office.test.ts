import { expect, test } from 'vitest';
import { createWindowsOfficeTools } from './office.ts';
import { parseRegistryValue, registryError, registryQueryScript } from './registry-default.ts';

const tools = createWindowsOfficeTools({ SystemRoot: 'D:\\Win', ProgramFiles: 'D:\\Apps', LOCALAPPDATA: 'D:\\Local' });
const scriptOf = ([, args]: [string, string[]]) => Buffer.from(args.at(-1)!, 'base64').toString('utf16le');

test('looks for LibreOffice only under the folders that are set', () => {
  expect(tools.sofficePaths).toEqual([
    'D:\\Apps\\LibreOffice\\program\\soffice.exe',
    'D:\\Local\\Program\\LibreOffice\\program\\soffice.exe',
  ]);
});

test('the conversion script quotes its paths and disables macros before it opens the file', () => {
  const job = {
    progId: 'Word.Application',
    kind: 'docx',
    input: "C:\\o'; calc\\$a.docx",
    output: 'C:\\a.pdf',
  } as const;
  const command = tools.automation!.convert(job);
  expect(command[0]).toBe('D:\\Win\\System32\\WindowsPowerShell\\v1.0\\powershell.exe');
  expect(scriptOf(command)).toContain("$source = 'C:\\o''; calc\\$a.docx'\n");
  expect(scriptOf(command)).toMatch(/AutomationSecurity = 3\s+\$file = \$app\.Documents\.Open/);
  // With an argument it would fail, and Word would stay open.
  expect(scriptOf(command)).toContain('$file.Close()');
  expect(scriptOf(tools.automation!.convert({ ...job, kind: 'pptx' }))).toContain('Presentations.Count -eq 0');
  expect(scriptOf(tools.automation!.listProcesses('wps.exe'))).toContain("-Filter 'Name=''wps.exe'''");
});

test('a registry location never appears in the query as text', () => {
  const script = registryQueryScript({ hive: 'HKCU', subKey: "SOFTWARE\\it's", view: '32' });
  expect(script).not.toContain("it's");
  expect(script).toContain(btoa("SOFTWARE\\it's"));
});

test.each([
  ['\ufeff{"status":"found","value":"C:\\\\a","type":"ExpandString"}\r\n', { code: 0, value: 'C:\\a', type: 2 }],
  ['{"status":"found","value":1,"type":"DWord"}', { code: -1, message: 'PowerShell 注册表输出格式无效' }],
  ['{"status":"missing"}', { status: 'missing', code: 2 }],
  ['{"status":"denied"}', { status: 'error', code: 5 }],
  ['null', { code: -1, message: '注册表查询失败' }],
  ['', { code: -1, message: expect.stringContaining('无法解析') }],
])('reads the query output %j', (output, expected) => {
  expect(parseRegistryValue(output)).toMatchObject(expected);
});

test.each([
  [{ message: 'x', killed: true }, 'ACCESS IS DENIED', 5],
  [{ message: 'x', killed: true }, '', 1460],
  [{ message: 'x', code: 3 }, '', 3],
  [{ message: 'x', code: 'ENOENT' }, '', -1],
])('a failed query %j with the output "%s" has the code %i', (error, output, code) => {
  expect(registryError(error, output)).toMatchObject({ status: 'error', code });
});
