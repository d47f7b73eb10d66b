import { failureText } from '#shared/lib/errors';

/** The agent passes on the operating system's own words. */
const DISK_FULL = /\bENOSPC\b|no space left on device|not enough space on the disk|\[(?:Errno 28|WinError 112)\]/i;

/** Returns a user-facing message if the agent's error is about a full disk. */
export function diskFullText(agentError: string): string | undefined {
  return DISK_FULL.test(agentError) ? failureText({ code: 'ENOSPC' }) : undefined;
}
