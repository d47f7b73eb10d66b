import type { AutomationJob } from '../office.ts';
import { psLiteral } from './powershell.ts';

const PREAMBLE = `$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = [Text.Encoding]::UTF8`;

/** Files open read-only and stay off the list of recent files. 17 and 32 are the programs' numbers for PDF. */
const PROGRAMS = {
  docx: {
    files: 'Documents',
    noAlerts: 0,
    // With a wrong password, a protected document fails instead of showing a prompt.
    open: "Open($source, $false, $true, $false, '-')",
    save: 'ExportAsFixedFormat($target, 17)',
    // Close's argument is by reference, which PowerShell refuses to fill with a plain number.
    close: 'Saved = $true; $file.Close()',
  },
  pptx: {
    files: 'Presentations',
    noAlerts: 1,
    open: 'Open($source, -1, 0, 0)',
    save: 'SaveAs($target, 32)',
    close: 'Close()',
  },
};

/**
 * PowerPoint and WPS may return the instance that the user works in, so its settings are restored, and it quits only
 * if no other file is open. Security level 3 disables macros.
 */
export function convertScript({ progId, kind, input, output }: AutomationJob): string {
  const { files, noAlerts, open, save, close } = PROGRAMS[kind];
  return `${PREAMBLE}
$source = ${psLiteral(input)}
$target = ${psLiteral(output)}
$app = New-Object -ComObject ${psLiteral(progId)}
$alerts = $app.DisplayAlerts
$security = $app.AutomationSecurity
$file = $null
try {
  $app.DisplayAlerts = ${noAlerts}
  $app.AutomationSecurity = 3
  $file = $app.${files}.${open}
  $file.${save}
} finally {
  try { if ($file) { $file.${close} } } catch {}
  try { $app.DisplayAlerts = $alerts; $app.AutomationSecurity = $security } catch {}
  try { if ($app.${files}.Count -eq 0) { $app.Quit() } } catch {}
  [void][Runtime.InteropServices.Marshal]::ReleaseComObject($app)
}`;
}
