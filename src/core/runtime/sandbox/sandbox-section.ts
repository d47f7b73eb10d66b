import { patchSection, readSection } from '../config/sections.ts';

const DEFAULT_URL = 'http://127.0.0.1:8321';
/** Tells what the user chose from what a template or the agent wrote. */
const SANDBOX_USER_SET_MARKER = 'user_set: true';
export const POLICY_FILE = 'windows-policy.yaml';

export function readSandboxEnabled(text: string): boolean {
  return /^[ \t]+enabled:[ \t]*true[ \t]*(?:#.*)?$/m.test(readSection(text, 'sandbox') ?? '');
}

/** Replaces the whole section; only the address of the sandbox service stays. */
export function patchSandboxSection(text: string, enabled: boolean, isUserSet = false): string {
  return patchSection(text, 'sandbox', (section) => renderSandboxSection(enabled, section, isUserSet));
}

/** A sandbox that the user didn't ask for stays off; the one that he chose stays as it is. */
export function forceSandboxOff(text: string): string {
  const isUserSet = readSection(text, 'sandbox')?.includes(SANDBOX_USER_SET_MARKER);
  return readSandboxEnabled(text) && !isUserSet ? patchSandboxSection(text, false) : text;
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
