import { basename } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { AGENT_CONFIG_FILE, AGENT_ENV_FILE } from '#shared/agent/agent-files';
import { fieldsOf, isFields } from '#shared/lib/fields';
import { readEnvRules } from './model-env.ts';
import { parseYaml } from './permissions-section.ts';
import { patchSection, readSection } from './sections.ts';

/**
 * Whether a value is a number, a version or a time. The agent may note these among its permissions. What the core sets
 * there are switches, levels and a mode, and no figure makes an exception to them.
 */
const isFigure = (value: unknown) => typeof value !== 'object' && /^\d[\d.:+TZ -]*$/.test(String(value));

export interface GuardedFile {
  path: string;
  /** Whether the sandbox has rules. The programs that the agent starts by its settings would run outside of it. */
  hasSandboxRules: boolean;
}

/** Returns what the file says about the agent's limits and its model. The rest of the file is the agent's own. */
function rulesIn({ path, hasSandboxRules }: GuardedFile, text: string): unknown {
  const name = basename(path);
  if (name === AGENT_ENV_FILE) return readEnvRules(text, hasSandboxRules);
  const document = parseYaml(text);
  // Nobody knows what the agent reads in such a file.
  if (document.errors.length > 0) return text;
  const content: unknown = document.toJS();
  if (name !== AGENT_CONFIG_FILE) return content;
  const { permissions, sandbox, mcp } = fieldsOf(content);
  const limits = Object.entries(fieldsOf(permissions)).filter(([, value]) => !isFigure(value));
  return { permissions: Object.fromEntries(limits), sandbox, ...(hasSandboxRules && { mcp }) };
}

export function hasSameRules(file: GuardedFile, text: string, other: string): boolean {
  return text === other || isDeepStrictEqual(rulesIn(file, text), rulesIn(file, other));
}

/** Tells whether the permissions of a tool may change from "ask" to "allow". */
type MayAllow = (toolName: string) => boolean;

/**
 * Whether the permissions differ from those of the other text only in what an approval for good may change: the approved
 * tool is allowed.
 */
export function hasOnlyApprovals(file: GuardedFile, text: string, other: string, mayAllow: MayAllow): boolean {
  if (basename(file.path) !== AGENT_CONFIG_FILE) return false;
  const [rules, earlier] = [fieldsOf(rulesIn(file, text)), fieldsOf(rulesIn(file, other))];
  const [now, before] = [fieldsOf(rules.permissions), fieldsOf(earlier.permissions)];
  const tools = { ...fieldsOf(before.tools) };
  for (const [name, level] of Object.entries(fieldsOf(now.tools))) {
    if (level === 'allow' && (tools[name] ?? 'ask') === 'ask' && mayAllow(name)) tools[name] = level;
  }
  return isDeepStrictEqual(rules, { ...earlier, permissions: { ...before, tools } });
}

/**
 * Whether the permissions differ only as if the agent had stored an approval in its own way: it has added entries, or
 * turned "ask" into "allow".
 */
export function looksLikeApproval(file: GuardedFile, text: string, other: string): boolean {
  if (basename(file.path) !== AGENT_CONFIG_FILE) return false;
  const [rules, earlier] = [fieldsOf(rulesIn(file, text)), fieldsOf(rulesIn(file, other))];
  const { permissions, ...others } = rules;
  return (
    isDeepStrictEqual({ ...others, permissions: earlier.permissions }, earlier) &&
    grants(permissions, earlier.permissions)
  );
}

function grants(now: unknown, before: unknown): boolean {
  if (Array.isArray(before)) {
    return Array.isArray(now) && before.every((item) => now.some((other) => grants(other, item)));
  }
  if (isFields(before)) return isFields(now) && Object.entries(before).every(([key, value]) => grants(now[key], value));
  return now === before || (before === 'ask' && now === 'allow');
}

/** Returns the text with the rules of the other one. The rest of the text stays, unless most of it is gone too. */
export function withRulesOf(file: GuardedFile, text: string, other: string): string {
  const name = basename(file.path);
  if (name === AGENT_CONFIG_FILE && topLevelKeys(other).every((key) => topLevelKeys(text).includes(key))) {
    const sections = ['permissions', 'sandbox', ...(file.hasSandboxRules ? ['mcp'] : [])];
    const restored = sections.reduce((result, section) => {
      const valid = readSection(other, section);
      return valid === undefined ? result : patchSection(result, section, () => valid);
    }, text);
    if (hasSameRules(file, restored, other)) return restored;
  }
  return name === AGENT_ENV_FILE ? withSettingsOf(file, text, other) : other;
}

function topLevelKeys(text: string): string[] {
  return Object.keys(fieldsOf(parseYaml(text).toJS()));
}

function withSettingsOf({ hasSandboxRules }: GuardedFile, text: string, other: string): string {
  const lines = (env: string, areRules: boolean) =>
    env.split(/\r?\n/).filter((line) => line && readEnvRules(line, hasSandboxRules).length > 0 === areRules);
  return [...lines(text, false), ...lines(other, true), ''].join('\n');
}
