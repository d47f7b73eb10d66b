/*
 * Reads the agent's settings from text files in the workspace and the packaged resources. Nothing
 * is cached: each reader opens its files again, so an edit takes effect at the next call. The
 * permissions combine two sources, the levels in the config file and the blocked folders in the
 * sandbox policy that the config names. Both functions that write change the config as text
 * instead of serializing parsed YAML, which keeps the user's comments and layout.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parse } from 'yaml';
import {
  AGENT_CONFIG_FILE,
  AGENT_ENV_FILE,
  BUILTIN_RULES_FILE,
  CONFIG_TEMPLATE_FILE,
  TEMPLATE_STAMP_FILE,
  templateStamp,
} from '#shared/agent/agent-files';
import { replaceFile } from './rename.ts';

/**
 * A missing file reads as empty text, so callers handle "no file" and "no settings" alike. Other
 * read errors are thrown.
 */
function read(path: string): string {
  return existsSync(path) ? readFileSync(path, 'utf8') : '';
}

export interface ModelSettings {
  apiBase: string;
  modelName: string;
  headers: Record<string, string>;
}

/** Reads the model endpoint from ".env". The API key is never stored there. */
export function readModelSettings(workspace: string): ModelSettings {
  const text = read(join(workspace, AGENT_ENV_FILE));
  const value = (key: string): string => {
    // Takes the first line that starts with the key. For `MODEL_NAME = 'abc'` it captures `'abc'`,
    // and the last line of this function strips the quotes.
    const raw = text.match(new RegExp(`^${key}\\s*=\\s*(.*)$`, 'm'))?.[1]?.trim() ?? '';
    // Double-quoted values are decoded as JSON strings, so escapes such as `\"` are resolved; a
    // malformed one throws.
    if (raw.startsWith('"')) return JSON.parse(raw) as string;
    return raw.replace(/^'(.*)'$/, '$1');
  };
  // Trailing slashes go, so "/v1//" ends as "/v1" and a path can be appended with one slash.
  // Missing headers become an empty object.
  return {
    apiBase: value('API_BASE').replace(/\/+$/, ''),
    modelName: value('MODEL_NAME'),
    headers: JSON.parse(value('CUSTOM_HEADERS') || '{}') as Record<string, string>,
  };
}

/** Reads the base system prompt. */
export function readBuiltinRules(packagedResources: string): string {
  return read(join(packagedResources, BUILTIN_RULES_FILE)).trim();
}

/** Adds missing template sections to "config.yaml" and updates the template stamp. */
export function updateConfigFile(workspace: string, packagedResources: string): void {
  const template = read(join(packagedResources, CONFIG_TEMPLATE_FILE));
  const stamp = templateStamp(template, read(join(packagedResources, BUILTIN_RULES_FILE)));
  const stampPath = join(workspace, TEMPLATE_STAMP_FILE);
  if (read(stampPath).trim() === stamp) return;

  const path = join(workspace, AGENT_CONFIG_FILE);
  const current = read(path);
  const present = new Set(topLevelSections(current).map(sectionName));
  // Compares names only. If the config has `channels` and the template has `channels` and
  // `sandbox`, just `sandbox` is appended; keys new inside `channels` are not added.
  const missing = topLevelSections(template).filter((section) => !present.has(sectionName(section)));
  if (missing.length > 0) {
    const parts = [current, ...missing].map((part) => part.trimEnd()).filter(Boolean);
    replaceFile(path, `${parts.join('\n')}\n`);
  }
  // Written last, so if replacing the config throws, the old stamp stays and the next call tries
  // again.
  replaceFile(stampPath, `${stamp}\n`);
}

function topLevelSections(yaml: string): string[] {
  // The lookahead splits before each unindented key and keeps the key in its part. "# note\na:\n
  // b: 1\nc: 2" gives the sections `a` and `c`; the filter drops the text before the first key.
  return yaml.split(/^(?=[A-Za-z_]\w*:)/m).filter((part) => /^[A-Za-z_]\w*:/.test(part));
}

function sectionName(section: string): string {
  return section.slice(0, section.indexOf(':'));
}

interface Config {
  channels?: { pelvo?: { enabled?: boolean; ws_url1?: string } };
  permissions?: {
    enabled?: boolean;
    tools?: { bash?: string };
    file_guard?: { defaults?: { read?: string; write?: string } };
  };
  sandbox?: { enabled?: boolean; policy_file: string };
}

function readConfig(workspace: string): Config {
  return (parse(read(join(workspace, AGENT_CONFIG_FILE))) ?? {}) as Config;
}

/** Returns the phone relay's URL, or undefined while the phone channel is disabled. */
export function readRelayUrl(workspace: string): string | undefined {
  const { channels } = readConfig(workspace);
  return (channels?.pelvo?.enabled && channels.pelvo.ws_url1) || undefined;
}

export type Level = 'allow' | 'ask' | 'deny';

/** What the agent may do without asking. */
export interface Permissions {
  run: Level;
  /** Applies to files outside the task's folder. */
  read: Level;
  write: Level;
  /** Folders that the sandbox blocks regardless of the other settings. */
  closed: { read: string[]; write: string[] };
}

export function readPermissions(workspace: string): Permissions {
  const { permissions = {} } = readConfig(workspace);
  const closed = readSandbox(workspace);
  // Turning permissions off allows everything except the closed folders, which are still returned.
  if (permissions.enabled === false) return { run: 'allow', read: 'allow', write: 'allow', closed };
  const { tools, file_guard } = permissions;
  // Default to "ask" if the setting is missing or invalid.
  const level = (value: unknown): Level => (value === 'allow' || value === 'deny' ? value : 'ask');
  const { read, write } = file_guard?.defaults ?? {};
  return { run: level(tools?.bash), read: level(read), write: level(write), closed };
}

/** Changes the permissions with these names from "ask" to "allow". */
export function allowForGood(workspace: string, names: string[]): void {
  const path = join(workspace, AGENT_CONFIG_FILE);
  // Turns "    bash: ask" into "    bash: allow" at any depth, but leaves "deny" alone. The names
  // enter the pattern unescaped, so they must be plain keys.
  const asked = new RegExp(`^( +(?:${names.join('|')}): )ask\\b`, 'gm');
  replaceFile(path, read(path).replace(asked, '$1allow'));
}

function readSandbox(workspace: string): Permissions['closed'] {
  const { sandbox } = readConfig(workspace);
  if (!sandbox?.enabled) return { read: [], write: [] };
  // The policy path is relative to the workspace. With the sandbox enabled, a missing policy
  // throws here instead of passing for an empty block list.
  const { filesystem } = (parse(read(join(workspace, sandbox.policy_file))) as Policy).windows;
  return { read: filesystem.deny_read, write: filesystem.deny_write };
}

interface Policy {
  windows: { filesystem: { deny_read: string[]; deny_write: string[] } };
}
