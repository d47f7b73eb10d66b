/*
 * Reads the default value of a registry key through PowerShell. `registryQueryScript` builds a
 * script that prints one JSON object, `readRegistryDefaultValue` runs it, and `parseRegistryValue`
 * turns the output into a result. If the program itself fails, `registryError` sorts the failure
 * into denied, timed out or other. Failures of the query thus arrive as results with a status.
 */
import { execFile } from 'node:child_process';
import { decodeRuntimeOutput } from '#shared/lib/decode-runtime-output';
import { errorMessage } from '#shared/lib/errors';
import { REGISTRY_QUERY_TIMEOUT_MS, REGISTRY_TIMED_OUT, type RegistryLocation, type RegistryRead } from '../office.ts';
import { encodedPowershellArgs } from './powershell.ts';

const MAX_OUTPUT_BYTES = 64 * 1024;
const DENIED: RegistryRead = { status: 'error', code: 5, message: '注册表查询被拒绝' };
/**
 * Keyed by the names that `GetValueKind` prints. A kind that isn't listed is reported as 0.
 */
const REGISTRY_TYPES = new Map([
  ['String', 1],
  ['ExpandString', 2],
  ['Binary', 3],
  ['DWord', 4],
  ['MultiString', 7],
  ['QWord', 11],
]);

/** The location goes in as Base64, so nothing needs quoting. */
export function registryQueryScript({ hive, subKey, view }: RegistryLocation): string {
  // "HKLM" becomes 'SEtMTQ=='. Base64 contains no quote or "$", so a key name can't end the
  // string.
  const decoded = (text: string) =>
    `[Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${Buffer.from(text).toString('base64')}'))`;
  // With 'Stop', errors that PowerShell would merely print reach the `catch` blocks and become
  // JSON. A missing key and a key without a default value both count as missing.
  return `$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
try {
  $hive = if (${decoded(hive)} -eq 'HKLM') { 'LocalMachine' } else { 'CurrentUser' }
  $view = 'Registry' + ${decoded(view)}
  $key = [Microsoft.Win32.RegistryKey]::OpenBaseKey($hive, $view).OpenSubKey(${decoded(subKey)})
  if ($null -eq $key -or $null -eq $key.GetValue('')) { $result = @{ status = 'missing' } }
  else { $result = @{ status = 'found'; value = [string]$key.GetValue(''); type = [string]$key.GetValueKind('') } }
} catch [Security.SecurityException], [UnauthorizedAccessException] {
  $result = @{ status = 'denied' }
} catch {
  $result = @{ status = 'error'; message = $_.Exception.Message }
}
ConvertTo-Json -InputObject $result -Compress`;
}

/** Never rejects. */
export function readRegistryDefaultValue(powershell: string, location: RegistryLocation): Promise<RegistryRead> {
  const args = encodedPowershellArgs(registryQueryScript(location));
  const limits = { timeout: REGISTRY_QUERY_TIMEOUT_MS, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true };
  return new Promise<RegistryRead>((resolve) => {
    // Taken as bytes, because a successful script prints UTF-8, while the text of a failure needs
    // `decodeRuntimeOutput`.
    const query = execFile(powershell, args, { ...limits, encoding: 'buffer' }, (error, stdout, stderr) => {
      if (error) resolve(registryError(error, decodeRuntimeOutput(stdout) + decodeRuntimeOutput(stderr)));
      else resolve(parseRegistryValue(stdout.toString('utf8')));
    });
    // Closes stdin so that PowerShell can't wait for input. Without the listener, a stream error
    // would be thrown as an uncaught exception.
    query.stdin?.on('error', () => undefined).end();
  }).catch((error: unknown) => registryError({ message: errorMessage(error) }, ''));
}

export function parseRegistryValue(output: string): RegistryRead {
  const failure = (message: string): RegistryRead => ({ status: 'error', code: -1, message });
  let printed: Record<string, unknown>;
  try {
    // `Object` turns a printed `null` into an empty object, which can be destructured and then
    // fails the status checks.
    printed = Object(JSON.parse(output.trim())) as Record<string, unknown>;
  } catch (error) {
    return failure(`PowerShell 注册表输出无法解析: ${errorMessage(error)}`);
  }
  const { status, value, type, message } = printed;
  if (status === 'missing') return { status, code: 2 };
  if (status === 'denied') return DENIED;
  if (status !== 'found') return failure((typeof message === 'string' && message) || '注册表查询失败');
  if (typeof value !== 'string' || typeof type !== 'string') return failure('PowerShell 注册表输出格式无效');
  return { status, code: 0, value, type: REGISTRY_TYPES.get(type) ?? 0 };
}

export function registryError(
  { message, killed, code }: { message: string; killed?: boolean; code?: unknown },
  output: string,
): RegistryRead {
  // Checked before the timeout, so a refusal in the output wins even if the process was killed.
  if (/Access is denied|拒绝访问/i.test(output)) return DENIED;
  if (killed || /timed out|超时/i.test(message)) return REGISTRY_TIMED_OUT;
  return {
    status: 'error',
    code: typeof code === 'number' ? code : -1,
    message: `PowerShell 注册表查询失败: ${message}`,
  };
}
