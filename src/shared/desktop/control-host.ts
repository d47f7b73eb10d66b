/** Values that the core shares with the desktop-control host. */

/** Relative to the installation's resources. */
export const CONTROL_HOST_FILE = 'ruzuza-zeri/ruzuza-zeri.exe';

const WINDOWS_PIPE_PREFIX = '\\\\.\\pipe\\';

/** Returns the host's "--pipe" argument: a pipe's name without its prefix, or the whole path of a socket file. */
export function pipeBaseName(pipePath: string): string {
  return pipePath.startsWith(WINDOWS_PIPE_PREFIX) ? pipePath.slice(WINDOWS_PIPE_PREFIX.length) : pipePath;
}

export function pipePathOf(baseName: string): string {
  return baseName.startsWith('/') ? baseName : WINDOWS_PIPE_PREFIX + baseName;
}
