import { trustVariables } from '../network/trust.ts';

const ENV_ALLOWLIST = [
  'SystemRoot',
  'PATH',
  'TEMP',
  'TMP',
  'USERPROFILE',
  'APPDATA',
  'LOCALAPPDATA',
  'ComSpec',
  'ProgramData',
  'ProgramFiles',
  'ProgramFiles(x86)',
  'WINDIR',
  'SystemDrive',
  'NUMBER_OF_PROCESSORS',
  'PATHEXT',
  'PSModulePath',
  'TZ',
  'HOMEDRIVE',
  'HOMEPATH',
  'PUBLIC',
  // On Windows these would lead programs away from the user's profile.
  ...(process.platform === 'win32' ? [] : ['HOME', 'LANG']),
];

/** Builds an agent child's environment from an allowlist plus overrides, so the core's tokens and flags don't leak. */
export function buildRuntimeEnv(
  overrides: Record<string, string>,
  source: NodeJS.ProcessEnv = process.env,
): Record<string, string> {
  const inherited = ENV_ALLOWLIST.flatMap((name) => {
    const value = source[name];
    return value === undefined ? [] : [[name, value] as const];
  });
  return { ...Object.fromEntries(inherited), ...trustVariables(), ...overrides };
}

const SECRET_VARIABLES = new Set(['CLOUD_DRIVE_CLIENT_SECRET']);

/** For other people's programs, which rely on the rest of the user's environment. */
export function withoutCoreSecrets(env: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  const open = Object.entries(env).filter(([name]) => !SECRET_VARIABLES.has(name.toUpperCase()));
  return { ...Object.fromEntries(open), ...trustVariables() };
}
