import { win32 } from 'node:path';

/**
 * Returns the full path of one of Windows' own programs, such as "System32\tar.exe". A name alone could start another
 * program, from the working folder or from PATH.
 */
export function systemProgram(path: string, env: NodeJS.ProcessEnv = process.env): string {
  return win32.join(env.SystemRoot || 'C:\\Windows', path);
}
