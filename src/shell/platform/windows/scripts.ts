import { psLiteral } from './powershell.ts';

/** Prevents system sleep, but lets the display turn off, until the process exits. */
export const STAY_AWAKE_SCRIPT = [
  "$ErrorActionPreference='Stop'",
  '$power=Add-Type -PassThru -Namespace PelvoDevu -Name Power -MemberDefinition ' +
    `'[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'`,
  '[void]$power::SetThreadExecutionState([uint32]2147483649)',
  '[void][Console]::In.ReadToEnd()',
].join('; ');

export function showInFolderScript(path: string): string {
  return `$ErrorActionPreference='Stop'; Start-Process explorer.exe ('/select,' + [char]34 + ${psLiteral(path)} + [char]34)`;
}

export function trashScript(path: string): string {
  return (
    "$ErrorActionPreference='Stop'; Add-Type -AssemblyName Microsoft.VisualBasic; " +
    `[Microsoft.VisualBasic.FileIO.FileSystem]::DeleteFile(${psLiteral(path)}, 'OnlyErrorDialogs', 'SendToRecycleBin')`
  );
}

export function openPathScript(path: string): string {
  return `$ErrorActionPreference='Stop'; Invoke-Item -LiteralPath ${psLiteral(path)}`;
}

/** Prints the selected folder, or nothing if the dialog is cancelled. */
export function folderDialogScript(startPath = ''): string {
  return dialogScript('FolderBrowserDialog', [`$dialog.SelectedPath=${psLiteral(startPath)}`], '$dialog.SelectedPath');
}

/** Prints the selected files, one per line. */
export function fileDialogScript(startPath = ''): string {
  const settings = ['$dialog.Multiselect=$true', `$dialog.InitialDirectory=${psLiteral(startPath)}`];
  return dialogScript('OpenFileDialog', settings, '$dialog.FileNames');
}

function dialogScript(kind: string, settings: string[], output: string): string {
  return [
    "$ErrorActionPreference='Stop'",
    'Add-Type -AssemblyName System.Windows.Forms',
    `$dialog=New-Object System.Windows.Forms.${kind}`,
    ...settings,
    // Without a topmost owner, the dialog opens behind the application's window.
    '$owner=New-Object System.Windows.Forms.Form -Property @{TopMost=$true;Opacity=0;ShowInTaskbar=$false}',
    // PowerShell was started hidden, and Windows applies that to the first window it shows.
    '$owner.Show()',
    `if($dialog.ShowDialog($owner) -eq 'OK'){${output}}`,
  ].join('; ');
}

/** Prints the URI of each file on the clipboard. */
export const CLIPBOARD_FILES_SCRIPT =
  'Get-Clipboard -Format FileDropList | ForEach-Object { ([Uri]$_.FullName).AbsoluteUri }';
