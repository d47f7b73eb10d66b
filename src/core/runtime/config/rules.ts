import { basename } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { AGENT_CONFIG_FILE, AGENT_ENV_FILE } from '#shared/agent/agent-files';
import { fieldsOf, isFields } from '#shared/lib/fields';
import { readModelEnv } from './model-env.ts';
import { parseYaml } from './permissions-section.ts';

/** Returns what the file says about the agent's limits and its model. The rest of the file is the agent's own. */
function rulesIn(file: string, text: string): unknown {
  const name = basename(file);
  if (name === AGENT_ENV_FILE) return readModelEnv(text);
  const document = parseYaml(text);
  // Nobody knows what the agent reads in such a file.
  if (document.errors.length > 0) return text;
  const content: unknown = document.toJS();
  if (name !== AGENT_CONFIG_FILE) return content;
  const { permissions, sandbox } = fieldsOf(content);
  return { permissions, sandbox };
}

export function hasSameRules(file: string, text: string, other: string): boolean {
  return text === other || isDeepStrictEqual(rulesIn(file, text), rulesIn(file, other));
}

/** Whether the file's rules are those of the other text, with nothing but additions to the permissions. */
export function hasOnlyAddedPermissions(file: string, text: string, other: string): boolean {
  const [rules, earlier] = [fieldsOf(rulesIn(file, text)), fieldsOf(rulesIn(file, other))];
  return isDeepStrictEqual(rules.sandbox, earlier.sandbox) && contains(rules.permissions, earlier.permissions);
}

function contains(whole: unknown, part: unknown): boolean {
  if (Array.isArray(part)) {
    return Array.isArray(whole) && part.every((item) => whole.some((other) => contains(other, item)));
  }
  if (isFields(part))
    return isFields(whole) && Object.entries(part).every(([key, value]) => contains(whole[key], value));
  return whole === part;
}
