import { psLiteral } from './powershell.ts';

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
