/*
 * Builds the environment of a connector's program from an allowlist of inherited variables, then
 * the trust variables, then the caller's explicit ones, with later layers replacing earlier ones.
 * Names are compared in upper case throughout, and an invalid explicit entry throws instead of
 * being dropped.
 */
import { trustVariables } from '#core/base';
import { ConnectorProcessError } from '../errors.ts';

const INHERITED_ENV = new Set([
  'PATH',
  'PATHEXT',
  'SYSTEMROOT',
  'SYSTEMDRIVE',
  'WINDIR',
  'COMSPEC',
  'TEMP',
  'TMP',
  'TMPDIR',
  'LANG',
  'LC_ALL',
  'TZ',
  'NUMBER_OF_PROCESSORS',
  'PROCESSOR_ARCHITECTURE',
  'HTTP_PROXY',
  'HTTPS_PROXY',
  'ALL_PROXY',
  'NO_PROXY',
]);

/** These make a program load code that its package's signature doesn't cover. */
const FORBIDDEN_ENV = new Set([
  'NODE_OPTIONS',
  'NODE_PATH',
  'LD_PRELOAD',
  'LD_LIBRARY_PATH',
  'PYTHONPATH',
  'PYTHONSTARTUP',
  'BASH_ENV',
]);

export function invalidOptions(): never {
  throw new ConnectorProcessError('连接器进程参数无效', 'INVALID_PROCESS_OPTIONS');
}

/** Names are unique regardless of case, as on Windows. An explicit variable without a value is removed. */
export function connectorProcessEnvironment(
  explicit: Record<string, string | undefined> = {},
  inherited: NodeJS.ProcessEnv = process.env,
): Record<string, string> {
  // The key is the upper-cased name and the value keeps the spelling, so an explicit `path`
  // replaces an inherited `Path` and leaves a single entry.
  const variables = new Map<string, [string, string]>();
  for (const [name, value] of Object.entries(inherited)) {
    if (value !== undefined && INHERITED_ENV.has(name.toUpperCase())) variables.set(name.toUpperCase(), [name, value]);
  }
  for (const [name, value] of Object.entries({ ...trustVariables(), ...explicit })) {
    const folded = name.toUpperCase();
    // Checked before the removal below, so a forbidden name is refused even without a value.
    if (!/^[A-Za-z_]\w*$/.test(name) || FORBIDDEN_ENV.has(folded) || value?.includes('\0')) invalidOptions();
    if (value === undefined) variables.delete(folded);
    else variables.set(folded, [name, value]);
  }
  return Object.fromEntries(variables.values());
}
