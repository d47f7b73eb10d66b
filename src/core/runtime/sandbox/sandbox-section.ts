import { indentUnit, patchSection, readSection } from '../config/sections.ts';

const DEFAULT_URL = 'http://127.0.0.1:8321';
/** Distinguishes the user's choice from a value written by the template or the agent. */
const SANDBOX_USER_SET_MARKER = 'user_set: true';
export const POLICY_FILE = 'windows-policy.yaml';
/** All ways to write it that the agent accepts. */
export const TRUE = '(?:[Tt]rue|TRUE|[Yy]es|YES|[Oo]n|ON)[ \\t]*(?:#.*)?$';

export function readSandboxEnabled(text: string): boolean {
  const section = readSection(text, 'sandbox') ?? '';
  // Nested blocks may have an `enabled` key of their own.
  return new RegExp(`^${indentUnit(section)}enabled:[ \\t]*${TRUE}`, 'm').test(section);
}

/** Replaces the whole section, preserving only the sandbox service's URL. */
export function patchSandboxSection(text: string, enabled: boolean, isUserSet = false): string {
  return patchSection(text, 'sandbox', (section) => renderSandboxSection(enabled, section, isUserSet));
}

/** Returns undefined if the user hasn't chosen whether to use the sandbox. */
export function readSandboxChoice(text: string): boolean | undefined {
  const isUserSet = readSection(text, 'sandbox')?.includes(SANDBOX_USER_SET_MARKER);
  return isUserSet ? readSandboxEnabled(text) : undefined;
}

/** Applies what the user has chosen earlier if the text has no choice of theirs. Without any, the sandbox is off. */
export function restoreSandboxChoice(text: string, earlier: boolean | undefined): string {
  if (readSandboxChoice(text) !== undefined) return text;
  if (earlier !== undefined) return patchSandboxSection(text, earlier, true);
  return readSandboxEnabled(text) ? patchSandboxSection(text, false) : text;
}

function renderSandboxSection(enabled: boolean, section: string | undefined, isUserSet: boolean): string {
  const url = /^ {2}url:[ \t]+(\S+)[ \t]*$/m.exec(section ?? '')?.[1] ?? DEFAULT_URL;
  const keys = [
    `enabled: ${enabled}`,
    'startup_mode: internal',
    `url: ${url}`,
    'type: dovrinbox',
    `policy_file: ${POLICY_FILE}`,
    ...(isUserSet ? [SANDBOX_USER_SET_MARKER] : []),
  ];
  return `sandbox:\n${keys.map((key) => `  ${key}\n`).join('')}`;
}
