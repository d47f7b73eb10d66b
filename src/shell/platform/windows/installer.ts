import {
  type InstallerLaunch,
  installerSpawnArgs,
  LAUNCH_ERROR_MARKER,
  parseInstallerLaunchDiagnostic,
} from '../installer.ts';
import { runTool } from '../run-tool.ts';
import { quoteArguments } from './command-line.ts';
import { encodedPowershellArgs, psLiteral } from './powershell.ts';

/** Starts the installer detached and elevated. Waits for the elevation prompt without a timeout. */
export async function launchInstaller(launch: InstallerLaunch): Promise<number | undefined> {
  const script = buildElevatedInstallerScript(launch.path, installerSpawnArgs(launch));
  const { code: exitCode, stdout, stderr } = await runTool('powershell.exe', encodedPowershellArgs(script));
  if (exitCode === 0) return Number(stdout) || undefined;
  const diagnostic = parseInstallerLaunchDiagnostic(stdout);
  const reason = diagnostic
    ? LAUNCH_ERROR_MARKER + JSON.stringify(diagnostic)
    : stderr.trim() || stdout.trim() || `powershell exited ${exitCode}`;
  const { path: filePath, installDir, kind } = launch;
  throw new Error(`${reason}\n${JSON.stringify({ exitCode, filePath, installDir, kind })}`);
}

/**
 * Prints the installer's process id. Retries on errors 32 and 33 (sharing and lock violations), since a virus scanner may
 * briefly lock the file.
 */
export function buildElevatedInstallerScript(path: string, args: string[]): string {
  return `
$ErrorActionPreference='Stop'
$ProgressPreference='SilentlyContinue'
[Console]::OutputEncoding=[Text.Encoding]::UTF8
for($attempt=1;;$attempt++){
  try{
    $start=New-Object Diagnostics.ProcessStartInfo
    $start.FileName=${psLiteral(path)}
    $start.Arguments=${psLiteral(quoteArguments(args))}
    $start.UseShellExecute=$true
    $start.Verb='runas'
    $installer=[Diagnostics.Process]::Start($start)
    try{[Console]::WriteLine($installer.Id)}catch{}
    exit 0
  }catch{
    $failure=$_.Exception
    while($failure.InnerException){$failure=$failure.InnerException}
    $code=$failure.HResult -band 0xFFFF
    if($failure -is [ComponentModel.Win32Exception]){$code=$failure.NativeErrorCode}
    if($attempt -lt 5 -and (32,33 -contains $code)){Start-Sleep -Milliseconds 500;continue}
    $diagnostic=@{code=$code;exceptionType=$failure.GetType().FullName;message=$failure.Message;attempts=$attempt;details=$_.FullyQualifiedErrorId}
    [Console]::WriteLine('${LAUNCH_ERROR_MARKER}'+(ConvertTo-Json -Compress $diagnostic))
    exit 1
  }
}`.trim();
}
