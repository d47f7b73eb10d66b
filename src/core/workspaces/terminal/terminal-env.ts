import { mkdir, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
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

/** The core's own environment, with the usual tools within reach and no program that waits for a key. */
export async function buildTerminalEnv(
  cwd: string,
  { path, terminal }: Pick<Platform, 'path' | 'terminal'>,
  providedDirs: string[],
): Promise<Record<string, string>> {
  const aliasDir = await ensureTerminalAliasDir(terminal.aliases);
  const toolDirs = await Promise.all([...terminal.wellKnownToolDirs, ...providedDirs].map(existing));
  const PATH = mergePathEntries(new FolderRules(path), [
    await terminal.readStoredPath(),
    process.env.PATH ?? '',
    ...toolDirs,
    aliasDir,
  ]);
  // Windows calls it "Path"; of two spellings a program would read either.
  const inherited = Object.entries(process.env).filter(
    (entry): entry is [string, string] => entry[0].toUpperCase() !== 'PATH' && entry[1] !== undefined,
  );
  return { ...Object.fromEntries(inherited), ...terminal.variables, ...VARIABLES, PATH, ZARN_TERMINAL_CWD: cwd };
}

/** The first of several ways to write the same folder keeps its place. */
export function mergePathEntries(folders: FolderRules, sources: string[]): string {
  const { delimiter } = folders.path;
  const entries = new Map<string, string>();
  for (const entry of sources.flatMap((source) => source.split(delimiter))) {
    const folder = entry.trim().replace(/^"(.*)"$/, '$1');
    if (folder && !entries.has(folders.key(folder))) entries.set(folders.key(folder), folder);
  }
  return [...entries.values()].join(delimiter);
}

/** Empty where the system knows the commands itself. */
async function ensureTerminalAliasDir(aliases: Record<string, string>): Promise<string> {
  const files = Object.entries(aliases);
  if (files.length === 0) return '';
  const folder = join(tmpdir(), ALIAS_FOLDER);
  await mkdir(folder, { recursive: true });
  // One that another terminal is just running can't be written, and needn't be.
  await Promise.all(files.map(([name, text]) => writeFile(join(folder, name), text).catch(() => undefined)));
  return folder;
}

async function existing(folder: string): Promise<string> {
  return (await stat(folder).catch(() => undefined)) ? folder : '';
}
