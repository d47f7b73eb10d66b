import type { InstallKind } from '#shared/desktop/updates';
import { fieldsOf, stringOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

export interface InstallerLaunch {
  /** A verified installer. */
  path: string;
  /** The folder of the installation that it replaces. */
  installDir: string;
  kind: InstallKind;
}

export function installerSpawnArgs({ installDir, kind }: Pick<InstallerLaunch, 'installDir' | 'kind'>): string[] {
  return ['/UPDATE', `/KIND=${kind}`, `/INSTDIR=${installDir}`];
}

/** Why an installer failed to start. */
export interface InstallerLaunchDiagnostic {
  /** The OS error code. */
  code: number;
  exceptionType: string;
  message: string;
  attempts: number;
  details: string;
}

export const LAUNCH_ERROR_MARKER = 'INSTALL_LAUNCH_ERROR:';

/** Finds the diagnostic in the error message of a failed `launchInstaller`. */
export function parseInstallerLaunchDiagnostic(text: string): InstallerLaunchDiagnostic | undefined {
  const [, rest = ''] = text.split(LAUNCH_ERROR_MARKER);
  const line = rest.split(/[\r\n]/, 1)[0]!.trim();
  const fields = /^\d+$/.test(line) ? { code: Number(line) } : fieldsOf(parseJson(line));
  if (!Number.isInteger(fields.code)) return undefined;
  return {
    code: fields.code as number,
    exceptionType: stringOf(fields.exceptionType) ?? '',
    message: stringOf(fields.message) ?? '',
    attempts: Number.isInteger(fields.attempts) ? (fields.attempts as number) : 1,
    details: stringOf(fields.details) ?? '',
  };
}
