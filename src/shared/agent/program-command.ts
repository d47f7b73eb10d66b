import { closeSync, openSync, readSync } from 'node:fs';

/** Adds the executable extension of this system. */
export function programFile(path: string): string {
  return process.platform === 'win32' ? `${path}.exe` : path;
}

/**
 * Returns the command and arguments that start a program. The development programs are Node scripts with a "#!" line,
 * which Windows can't start by itself.
 */
export function programCommand(program: string, args: string[] = []): [command: string, args: string[]] {
  return process.platform === 'win32' && isScript(program) ? [process.execPath, [program, ...args]] : [program, args];
}

function isScript(program: string): boolean {
  const start = Buffer.alloc(2);
  let file: number | undefined;
  try {
    file = openSync(program, 'r');
    readSync(file, start);
  } catch {
    // Starting the program reports the error.
  } finally {
    if (file !== undefined) closeSync(file);
  }
  return start.toString() === '#!';
}
