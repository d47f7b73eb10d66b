/*
 * Reads and edits the JSON registry of skills that the agent also writes. A read yields a state
 * whose three lists are arrays whatever the file held, or null if the text stays unreadable.
 * Registering and removing built-in skills both pass a callback to one queued cycle, which reads
 * the file afresh, lets the callback work out the plug-in list and writes the whole state back.
 */
import { join } from 'node:path';
import { readTextFile, writeFileAtomic } from '#core/base';
import { SerialQueue, delay } from '#shared/lib/async';
import { type Fields, fieldsOf, isFields, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { SKILLS_STATE_FILE, type SkillLog } from '../folders.ts';

/**
 * The waits add up: the last of the four reads starts at least 210 ms after the first (0 + 30 + 60
 * + 120).
 */
const READ_WAITS_MS = [0, 30, 60, 120];

/** The agent's own registry of skills. Keys that aren't listed here are written back unchanged. */
export interface SkillsState extends Fields {
  marketplaces: unknown[];
  installed_plugins: unknown[];
  local_skills: unknown[];
}

/**
 * Each queued job covers a whole read, change and write. Two overlapping jobs would start from the
 * same list, and the later write would drop the earlier change.
 */
const changes = new SerialQueue();

export const pluginName = (entry: unknown) => textOf(fieldsOf(entry).name) ?? '';
export const pluginSource = (entry: unknown) => textOf(fieldsOf(entry).source) ?? '';

export function isMarketPlugin(entries: unknown[], slug: string): boolean {
  return entries.some((entry) => {
    const { marketplace } = fieldsOf(entry);
    const source = pluginSource(entry);
    if (pluginName(entry) !== slug || source === 'builtin') return false;
    // An entry with another source, or none, still counts if its marketplace is a text other than
    // "builtin". So { name: "x", marketplace: "m" } is a market plug-in, but { name: "x" } isn't.
    return ['market', 'marketplace'].includes(source) || ![undefined, 'builtin'].includes(textOf(marketplace));
  });
}

/** Returns null for a file that doesn't parse. The agent writes it without a lock, so it is read again first. */
export async function readSkillsState(skillsDir: string, log: SkillLog): Promise<SkillsState | null> {
  const file = join(skillsDir, SKILLS_STATE_FILE);
  for (const waitMs of READ_WAITS_MS) {
    if (waitMs > 0) await delay(waitMs);
    // A missing text counts as an empty registry and not as a failure, so the first registration
    // can create the file.
    const state = parseJson((await readTextFile(file)) ?? '{}');
    if (!isFields(state)) continue;
    const list = (key: string): unknown[] => (Array.isArray(state[key]) ? state[key] : []);
    return {
      ...state,
      marketplaces: list('marketplaces'),
      installed_plugins: list('installed_plugins'),
      local_skills: list('local_skills'),
    };
  }
  log.warn(`[skills] 技能登记文件无法解析，保持原样: ${file}`);
  return null;
}

/** Registers built-in skills. An existing entry only gets a version that it lacks. */
export async function updateSkillsState(
  skillsDir: string,
  skills: { slug: string; version: string }[],
  log: SkillLog,
): Promise<void> {
  if (skills.length === 0) return;
  await changePlugins(skillsDir, log, (plugins) => {
    const installed_at = new Date().toISOString();
    for (const { slug, version } of skills) {
      const known = plugins.find((entry) => pluginName(entry) === slug);
      // A version that is already there stays, even if a newer one was just copied: "1.0.0"
      // remains when 2.0.0 arrives. The entry is edited in place, inside the list that is
      // returned.
      if (isFields(known)) known.version ||= version;
      else plugins.push({ name: slug, marketplace: 'builtin', version, commit: '', source: 'builtin', installed_at });
    }
    return plugins;
  });
}

export async function removeSkillsState(skillsDir: string, slugs: string[], log: SkillLog): Promise<void> {
  if (slugs.length === 0) return;
  await changePlugins(skillsDir, log, (plugins) => {
    const kept = plugins.filter((entry) => !slugs.includes(pluginName(entry)));
    return kept.length < plugins.length ? kept : undefined;
  });
}

/** `change` returns undefined to leave the file alone. */
function changePlugins(skillsDir: string, log: SkillLog, change: (plugins: unknown[]) => unknown[] | undefined) {
  return changes.run(async () => {
    const state = await readSkillsState(skillsDir, log);
    // A null state ends here, so a file that couldn't be parsed isn't overwritten. An empty list
    // is truthy, so removing the last plug-in is still written.
    const installed_plugins = state && change(state.installed_plugins);
    if (!installed_plugins) return;
    await writeFileAtomic(join(skillsDir, SKILLS_STATE_FILE), JSON.stringify({ ...state, installed_plugins }, null, 2));
  });
}
