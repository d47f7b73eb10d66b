import type { SandboxSecurityConfig } from '#shared/agent/sandbox';
import { userSwitch } from '../store/index.ts';

const DRAFT_KEY = 'zarn:sandbox-security-draft';
// The next user has rules of their own.
userSwitch.register({ reset: removeDraft });

/** Unsaved rules survive closing the settings, but not closing the window. */
export function readDraft(): SandboxSecurityConfig | undefined {
  try {
    return (JSON.parse(sessionStorage.getItem(DRAFT_KEY) ?? 'null') as SandboxSecurityConfig | null) ?? undefined;
  } catch {
    return undefined;
  }
}

export function writeDraft(draft: SandboxSecurityConfig): void {
  sessionStorage.setItem(DRAFT_KEY, JSON.stringify(draft));
}

export function removeDraft(): void {
  sessionStorage.removeItem(DRAFT_KEY);
}
