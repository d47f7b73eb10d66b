/*
 * Edits a presentation through COM automation of PowerPoint or, if that can't be created, WPS. The
 * script reads a JSON job, opens the file in `src` without a window, finds the shape of each entry
 * in `operations` by its id, also within groups, and changes its text, table cell, geometry or
 * fill. It saves only after the last operation, so if one throws, none is kept. The outcome goes
 * to `resultFile` as JSON with `ok` and, on failure, `error`, since the script catches the
 * exception of a failed edit itself.
 */
import type { SlideAutomation } from '../office.ts';
import { powershellFileArgs, powershellProgram } from './powershell.ts';

/**
 * Takes the path of the job file. All data comes from that file, so nothing of the user's is part of the script.
 * The program may return the instance that the user works in, so its settings are restored, and it quits only if no
 * other file is open. Security level 3 disables macros, and shape type 6 is a group.
 */
const SCRIPT = String.raw`param([Parameter(Mandatory = $true)][string]$JobFile)
$ErrorActionPreference = 'Stop'
$job = [IO.File]::ReadAllText($JobFile, [Text.Encoding]::UTF8) | ConvertFrom-Json

function Find-Shape($shapes, [string]$id) {
  for ($index = 1; $index -le $shapes.Count; $index++) {
    $shape = $shapes.Item($index)
    if ([string]$shape.Id -eq $id) { return $shape }
    if ($shape.Type -eq 6) {
      $member = Find-Shape $shape.GroupItems $id
      if ($null -ne $member) { return $member }
    }
  }
  return $null
}

# Replaces only the part that differs, so that the rest keeps its formats.
function Set-Text($frame, [string]$text) {
  $range = $frame.TextRange
  $new = $text -replace '\r?\n', [string][char]13
  $old = ([string]$range.Text).Replace([char]11, [char]13)
  $limit = [Math]::Min($old.Length, $new.Length)
  $head = 0
  while ($head -lt $limit -and [int]$old[$head] -eq [int]$new[$head]) { $head++ }
  $tail = 0
  while ($tail -lt $limit - $head -and [int]$old[$old.Length - 1 - $tail] -eq [int]$new[$new.Length - 1 - $tail]) { $tail++ }
  $removed = $old.Length - $head - $tail
  $added = $new.Substring($head, $new.Length - $head - $tail)
  if ($removed -gt 0) { $range.Characters($head + 1, $removed).Text = $added }
  elseif ($added -and $head -gt 0) { [void]$range.Characters($head, 1).InsertAfter($added) }
  elseif ($added) { [void]$range.InsertBefore($added) }
  # The old range may no longer cover the whole text.
  $range = $frame.TextRange
  $result = ([string]$range.Text).Replace([char]11, [char]13)
  if (-not [string]::Equals($result, $new)) { $range.Text = $new }
}

function Set-Fill($shape, [string]$fill) {
  if ($fill.Trim() -in '', 'transparent', 'none') { $shape.Fill.Visible = 0; return }
  if ($fill.Trim() -notmatch '^#?([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})?$') { throw '填充色无效' }
  $red, $green, $blue = 1..3 | ForEach-Object { [Convert]::ToInt32($Matches[$_], 16) }
  $shape.Fill.Visible = -1
  $shape.Fill.Solid()
  $shape.Fill.ForeColor.RGB = $red + 256 * $green + 65536 * $blue
}

# The editor's slide is 1000 units wide.
function Set-Geometry($shape, $change, [double]$unit) {
  $isLocked = $shape.LockAspectRatio
  $shape.LockAspectRatio = 0
  if ([Math]::Abs($shape.Width - $change.width * $unit) -gt 0.01) { $shape.Width = [single]($change.width * $unit) }
  if ($null -ne $change.height -and -not $shape.HasTable) { $shape.Height = [single]($change.height * $unit) }
  $shape.Left = [single]($change.left * $unit)
  $shape.Top = [single]($change.top * $unit)
  if ([Math]::Abs($shape.Rotation - $change.rotate) -gt 0.01) { $shape.Rotation = [single]$change.rotate }
  $shape.LockAspectRatio = $isLocked
}

$result = @{ ok = $false }
$app = $null
$deck = $null
try {
  foreach ($program in @(@('powerpoint', 'PowerPoint.Application'), @('wps', 'KWPP.Application'))) {
    try { $app = New-Object -ComObject $program[1] } catch { continue }
    $result.provider = $program[0]
    break
  }
  if ($null -eq $app) { throw '未找到本机 PowerPoint/WPS' }
  $alerts = $app.DisplayAlerts
  $security = $app.AutomationSecurity
  $app.DisplayAlerts = 1
  $app.AutomationSecurity = 3
  $deck = $app.Presentations.Open($job.src, 0, 0, 0)
  foreach ($change in $job.operations) {
    $number = [int]$change.slideIndex + 1
    $shape = Find-Shape $deck.Slides.Item($number).Shapes $change.sourceId
    if ($null -eq $shape) { throw "第 $number 页找不到要修改的元素" }
    switch -CaseSensitive ($change.kind) {
      'text' { Set-Text $shape.TextFrame $change.text }
      'geometry' { Set-Geometry $shape $change ($deck.PageSetup.SlideWidth / 1000) }
      'fill' { Set-Fill $shape $change.fill }
      'table-cell' { Set-Text $shape.Table.Cell([int]$change.row, [int]$change.col).Shape.TextFrame $change.text }
      default { throw '不支持的改动类型' }
    }
  }
  $deck.Save()
  $result.ok = $true
} catch {
  $result.error = $_.Exception.Message
} finally {
  if ($null -ne $deck) { try { $deck.Saved = -1; $deck.Close() } catch {} }
  # Written before quitting, which can hang.
  [IO.File]::WriteAllText($job.resultFile, (ConvertTo-Json $result -Compress), [Text.Encoding]::UTF8)
  if ($null -ne $app) {
    try { $app.DisplayAlerts = $alerts; $app.AutomationSecurity = $security } catch {}
    try { if ($app.Presentations.Count -eq 0) { $app.Quit() } } catch {}
    [void][Runtime.InteropServices.Marshal]::ReleaseComObject($app)
  }
}
`;

/**
 * `String.raw` keeps the backslashes of the script's patterns, but a backtick in the script would
 * still end the template. Set-Text leaves the common start and end alone: from `abcd` to `abXd`
 * the head is 2 and the tail 1, so only `Characters(3, 1)` becomes `X`. Set-Geometry scales by the
 * slide's width: at 960 points a unit is 0.96, and a left of 500 becomes 480. It unlocks the
 * aspect ratio first, or setting the width would change the height too. Set-Fill puts red in the
 * lowest byte, so `#FF8000` becomes 255 + 256 * 128 = 33023.
 */
export const WINDOWS_SLIDE_AUTOMATION: SlideAutomation = {
  script: SCRIPT,
  // The key `JobFile` must match the name in the script's `param` line. That parameter is
  // mandatory, and the job holds both the edits and the path for the result, so with another key
  // the script would have nothing to do and nowhere to report.
  command: (script, job) => [powershellProgram(), powershellFileArgs(script, { JobFile: job })],
  spareTempFolders: ['C:\\Windows\\Temp'],
};
