# Ends processes that still run from a program file under Root which has been deleted or moved aside, as an update
# does with files in use. Windows can't finish removing such a file while its process lives.
param([Parameter(Mandatory = $true)][string]$Root)

[Console]::OutputEncoding = [Text.Encoding]::UTF8
$prefix = [IO.Path]::GetFullPath($Root).TrimEnd('\') + '\'
# A drive's root would match every program on that drive.
if ($prefix -eq [IO.Path]::GetPathRoot($prefix)) { exit 0 }

$processes = @(Get-CimInstance Win32_Process)
$caller = ($processes | Where-Object ProcessId -eq $PID).ParentProcessId

foreach ($process in $processes) {
  $path = $process.ExecutablePath
  if (-not $path -or $process.ProcessId -eq $caller) { continue }
  if (-not $path.StartsWith($prefix, [StringComparison]::OrdinalIgnoreCase)) { continue }
  if ([IO.File]::Exists($path)) { continue }
  try {
    Stop-Process -Id $process.ProcessId -Force -ErrorAction Stop
    "ended pid=$($process.ProcessId) $path"
  } catch {
    "could not end pid=$($process.ProcessId) $($path): $($_.Exception.Message)"
  }
}
