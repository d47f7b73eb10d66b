import { readFile, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { type Log, formatError, removePath } from '#core/base';
import { readWithoutLinks } from '#core/workspaces';
import { AGENT_SKILLS_DIR, AGENT_WORKSPACE_DIR } from '#shared/agent/agent-files';
import { ZarnError, errorMessage, failureText } from '#shared/lib/errors';
import { parseJson } from '#shared/lib/json';

export const SKILL_FILE = 'SKILL.md';
export const SKILL_ORIGIN_FILE = '.zarn-origin.json';
export const SKILLS_STATE_FILE = 'skills_state.json';
const MAX_SLUG_LENGTH = 100;
const WINDOWS_DEVICE = /^(?:con|prn|aux|nul|com[\d¹²³]|lpt[\d¹²³]) *(?:\.|$)/i;

export type SkillLog = Pick<Log, 'info' | 'warn' | 'error'>;

export function resolveDovrinSkillsDir(userRoot: string): string {
  return join(userRoot, AGENT_WORKSPACE_DIR, AGENT_SKILLS_DIR);
}

export function skillDir(userRoot: string, slug: string): string {
  return join(resolveDovrinSkillsDir(userRoot), slug);
}

/** A slug must be one plain folder name on every platform. Names that begin with a dot are the installer's own. */
export function isValidSkillSlug(slug: string): boolean {
  const isPlain = slug !== '' && slug.length <= MAX_SLUG_LENGTH && !/^[. ]|[. ]$|[<>:"/\\|?*\p{Cc}]/u.test(slug);
  return isPlain && !WINDOWS_DEVICE.test(slug) && slug.toLowerCase() !== SKILLS_STATE_FILE;
}

export function assertValidSkillSlug(slug: string): void {
  if (!isValidSkillSlug(slug)) throw new ZarnError(`技能标识非法，不能用作文件夹名：${slug}`, 'SKILL_INVALID_SLUG');
}

/** Returns the text, or else the text with the first number that makes it free: "report", "report-2", "report-3". */
export function firstFree(text: string, isTaken: (candidate: string) => boolean): string {
  let candidate = text;
  for (let number = 2; isTaken(candidate); number += 1) candidate = `${text}-${number}`;
  return candidate;
}

/** Returns a slug like this one that is neither `taken` nor a folder. Windows doesn't tell upper and lower case apart. */
export async function freeSlug(skillsDir: string, slug: string, taken: string[] = []): Promise<string> {
  const folders = await readdir(skillsDir).catch(() => []);
  const names = [...folders, ...taken].map((name) => name.toLowerCase());
  const isTaken = (candidate: string) => names.includes(candidate.toLowerCase());
  // Leaves room for a number.
  const short = slug.slice(0, MAX_SLUG_LENGTH - 4).replace(/[ .]+$/, '');
  return isTaken(slug) ? firstFree(short, isTaken) : slug;
}

export function exists(path: string): Promise<boolean> {
  return stat(path).then(
    () => true,
    () => false,
  );
}

export function looksLikeSkillDir(dir: string): Promise<boolean> {
  return exists(join(dir, SKILL_FILE));
}

/** The folders that don't begin with a dot. A folder that can't be listed has none. */
export async function visibleFolders(dir: string): Promise<string[]> {
  const entries = await readWithoutLinks(dir).catch(() => []);
  return entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith('.')).map(({ name }) => name);
}

/** For files that this application only reads. Returns undefined for one that is missing, damaged or locked. */
export function readJson(path: string): Promise<unknown> {
  return readFile(path, 'utf8').then(
    (text) => parseJson(text.replace(/^\uFEFF/, '')),
    () => undefined,
  );
}

/** Says why a change has failed, without a raw system error. */
export function causeText(error: unknown): string {
  const text = failureText(error);
  return error instanceof ZarnError || text !== errorMessage(error) ? text : '请稍后重试';
}

export function rmInBackground(dir: string, log: SkillLog, tag = '[skill-market]'): void {
  removePath(dir).catch((error: unknown) => log.warn(`${tag} 清理临时目录失败 ${dir}: ${formatError(error)}`));
}
