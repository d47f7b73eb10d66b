/*
 * Checks the PowerShell command line and the text of the slide script without running either.
 */
import { expect, test } from 'vitest';
import { WINDOWS_SLIDE_AUTOMATION } from './slide-edit-script.ts';

const { script } = WINDOWS_SLIDE_AUTOMATION;

test('the job file is the only argument of a single-threaded script', () => {
  // The quote in the path must come back doubled, or it would end PowerShell's single-quoted
  // string.
  const [program, args] = WINDOWS_SLIDE_AUTOMATION.command("a'.ps1", 'job.json');
  expect(program).toMatch(/^\w:\\.+\\powershell\.exe$/);
  expect(args.join(' ')).toBe(
    '-NoProfile -STA -NonInteractive -Command ' +
      "& ([ScriptBlock]::Create([IO.File]::ReadAllText('a''.ps1'))) -JobFile 'job.json'",
  );
});

test('the script disables macros before opening, and reports before it quits an application without other files', () => {
  const steps = [
    'AutomationSecurity = 3',
    'Presentations.Open($job.src',
    ...['text', 'geometry', 'fill', 'table-cell'].map((kind) => `'${kind}' {`),
    '$deck.Save()',
    '$result.ok = $true',
    '} finally {',
    'WriteAllText($job.resultFile',
    'if ($app.Presentations.Count -eq 0) { $app.Quit() }',
  ];
  const positions = steps.map((step) => script.indexOf(step));
  // Checked first, because a missing step at the start would give -1 and still pass as sorted.
  expect(positions).not.toContain(-1);
  // `indexOf` finds the first occurrence, so this compares where each step first appears in the
  // text.
  expect(positions).toEqual(positions.toSorted((a, b) => a - b));
  // PowerShell reads typographic quotes as string delimiters.
  expect(script).not.toMatch(/[‘’“”]/);
});
