import { rmSync, writeFileSync } from 'node:fs';
import path, { type PlatformPath } from 'node:path';

export function entryScript(id: string, hostScript: string, brokerFile: string): string {
  const configPath = `require('node:path').join(__dirname, ${JSON.stringify(brokerFile)})`;
  return `'use strict';\nrequire(${JSON.stringify(hostScript)}).run({ id: ${JSON.stringify(id)}, configPath: ${configPath} });\n`;
}

/**
 * cmd.exe reads the file in the console's code page, which garbles a Chinese user name in an absolute path. Paths
 * relative to the file's own folder leave that name out.
 */
export function commandFile(
  node: string,
  entry: string,
  paths: PlatformPath = path,
  folder = paths.dirname(entry),
): string {
  const quoted = (file: string) => {
    const relative = paths.relative(folder, file);
    return `"${paths.isAbsolute(relative) ? '' : '%~dp0'}${relative.replaceAll('%', '%%')}"`;
  };
  return `@echo off\r\n${quoted(node)} ${quoted(entry)} %*\r\n`;
}

export function shellScript(node: string, entry: string): string {
  const quoted = (file: string) => `"${file.replaceAll('\\', '/').replaceAll(/[$`]/g, '\\$&')}"`;
  return `#!/bin/sh\nexec ${quoted(node)} ${quoted(entry)} "$@"\n`;
}

/** Never writes through a link that was planted at the path. */
export function writeFresh(file: string, text: string, mode = 0o600): void {
  rmSync(file, { force: true });
  writeFileSync(file, text, { flag: 'wx', mode });
}
