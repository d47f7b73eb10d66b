import { mkdir, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { withoutCoreSecrets } from '#core/base';
import type { Platform } from '#shell';
import { FolderRules } from '../paths.ts';

const ALIAS_FOLDER = 'zarn-desktop-term-aliases';

const VARIABLES = {
  TERM: 'dumb',
  PYTHONUNBUFFERED: '1',
  PYTHONIOENCODING: 'utf-8',
  GIT_PAGER: 'cat',
  PAGER: 'cat',
  LESS: 'FRX',
  npm_config_progress: 'false',
};

/** Extends the core's environment with the common tools on PATH, and disables interactive pagers. */
export async function buildTerminalEnv(
  cwd: string,
  { path, terminal }: Pick<Platform, 'path' | 'terminal'>,
  providedDirs: string[],
): Promise<Record<string, string>> {
  const aliasDir = await ensureTerminalAliasDir(terminal.aliases);
  const toolDirs = await Promise.all([...terminal.wellKnownToolDirs, ...providedDirs].map(existing));
  const PATH = mergePathEntries(new FolderRules(path), [
    terminal.readStoredPath(),
    process.env.PATH ?? '',
    ...toolDirs,
    aliasDir,
  ]);
  // Windows spells it "Path". With both spellings present, a program could read either.
  const inherited = Object.entries(withoutCoreSecrets()).filter(
    (entry): entry is [string, string] => entry[0].toUpperCase() !== 'PATH' && entry[1] !== undefined,
  );
  return { ...Object.fromEntries(inherited), ...terminal.variables, ...VARIABLES, PATH, ZARN_TERMINAL_CWD: cwd };
}

/** Merges PATH strings, keeping the first occurrence of each folder. */
export function mergePathEntries(folders: FolderRules, sources: string[]): string {
  const { delimiter } = folders.path;
  const entries = new Map<string, string>();
  for (const entry of sources.flatMap((source) => source.split(delimiter))) {
    const folder = entry.trim().replace(/^"(.*)"$/, '$1');
    if (folder && !entries.has(folders.key(folder))) entries.set(folders.key(folder), folder);
  }
  return [...entries.values()].join(delimiter);
}

/** Resolves to an empty string if the platform needs no aliases. */
async function ensureTerminalAliasDir(aliases: Record<string, string>): Promise<string> {
  const files = Object.entries(aliases);
  if (files.length === 0) return '';
  const folder = join(tmpdir(), ALIAS_FOLDER);
  await mkdir(folder, { recursive: true });
  // An alias that another terminal is running can't be overwritten, and doesn't need to be.
  await Promise.all(files.map(([name, text]) => writeFile(join(folder, name), text).catch(() => undefined)));
  return folder;
}

async function existing(folder: string): Promise<string> {
  return (await stat(folder).catch(() => undefined)) ? folder : '';
}
