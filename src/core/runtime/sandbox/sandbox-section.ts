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

/**
 * Sets the sandbox as the user has chosen. Only their choice leaves a policy, so if there is one, but no choice, the file
 * was damaged or replaced. A lost choice must not open what the user has closed.
 */
export function restoreSandboxChoice(text: string, hasPolicy: boolean): string {
  if (readSection(text, 'sandbox')?.includes(SANDBOX_USER_SET_MARKER)) return text;
  if (hasPolicy) return patchSandboxSection(text, true, true);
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
