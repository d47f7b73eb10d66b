/*
 * Checks the Office tools against a made-up environment, without starting any program. The
 * conversion script is decoded from the last argument of its command and compared as text.
 */
import { expect, test } from 'vitest';
import { createWindowsOfficeTools } from './office.ts';

const tools = createWindowsOfficeTools({ SystemRoot: 'D:\\Win', ProgramFiles: 'D:\\Apps', LOCALAPPDATA: 'D:\\Local' });
const scriptOf = ([, args]: [string, string[]]) => Buffer.from(args.at(-1)!, 'base64').toString('utf16le');

// "ProgramFiles(x86)" is not set above, so it must not add a path.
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
  // The quote in the path has to be doubled. Otherwise the literal would end after "C:\o", and
  // PowerShell would run "calc" as a command of its own.
  expect(scriptOf(command)).toContain("$source = 'C:\\o''; calc\\$a.docx'\n");
  // The order matters: macros must be off by the time the file opens.
  expect(scriptOf(command)).toMatch(/AutomationSecurity = 3\s+\$file = \$app\.Documents\.Open/);
  // With an argument it would fail, and Word would stay open.
  expect(scriptOf(command)).toContain('$file.Close()');
  expect(scriptOf(tools.automation!.convert({ ...job, kind: 'pptx' }))).toContain('Presentations.Count -eq 0');
});
