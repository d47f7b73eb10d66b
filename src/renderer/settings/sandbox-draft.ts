import type { SandboxSecurityConfig } from '#shared/agent/sandbox';
import { userSwitch } from '../store/index.ts';
import { readStored, writeStored } from '../store/page-storage.ts';

const DRAFT_KEY = 'zarn:sandbox-security-draft';
// The next user has rules of their own.
userSwitch.register({ reset: removeDraft });

/** Unsaved rules survive closing the settings, but not closing the window. */
export function readDraft(): SandboxSecurityConfig | undefined {
  return (readStored(sessionStorage, DRAFT_KEY) as SandboxSecurityConfig | null) ?? undefined;
}

export function writeDraft(draft: SandboxSecurityConfig): void {
  writeStored(sessionStorage, DRAFT_KEY, draft);
}

export function removeDraft(): void {
  sessionStorage.removeItem(DRAFT_KEY);
}
