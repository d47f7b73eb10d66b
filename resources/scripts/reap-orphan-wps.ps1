# Ends WPS processes that automation started during an earlier run of the application and that have no window.
param([Parameter(Mandatory = $true)][string]$LogPath)

$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.Encoding]::UTF8

$processes = @(Get-CimInstance Win32_Process)
$caller = ($processes | Where-Object ProcessId -eq $PID).ParentProcessId
$callerStarted = ($processes | Where-Object ProcessId -eq $caller).CreationDate
if (-not $callerStarted) { exit 0 }

foreach ($process in $processes) {
  if ($process.Name -notin 'wps.exe', 'wpp.exe') { continue }
  if ($process.CommandLine -notmatch '/automation|[-/]embedding') { continue }
  # A newer process may belong to a task that is still running.
  if (-not $process.CreationDate -or $process.CreationDate -ge $callerStarted) { continue }
  try {
    # The user may have opened a document in it.
    if ((Get-Process -Id $process.ProcessId).MainWindowHandle -ne 0) { continue }
    Stop-Process -Id $process.ProcessId -Force
    $outcome = 'ended'
  } catch {
    $outcome = "not ended ($($_.Exception.Message))"
  }
  Add-Content -LiteralPath $LogPath -Encoding UTF8 -Value "$(Get-Date -Format s) pid=$($process.ProcessId) $outcome"
}
