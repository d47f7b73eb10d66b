/** What the agent's tools may access. Paths are absolute, with forward slashes. */
export interface SandboxSecurityConfig {
  enabled: boolean;
  filesystem: SandboxFilesystem;
  network: SandboxNetwork;
}

export interface SandboxFilesystem {
  allowRead: string[];
  allowWrite: string[];
  denyRead: string[];
  denyWrite: string[];
}

export interface SandboxNetwork {
  disableAll: boolean;
  egress: { allowedDomains: string[]; blockedDomains: string[] };
}

export const EMPTY_FS: SandboxFilesystem = { allowRead: [], allowWrite: [], denyRead: [], denyWrite: [] };
export const EMPTY_NETWORK: SandboxNetwork = { disableAll: false, egress: { allowedDomains: [], blockedDomains: [] } };

export function normalizeSandboxPath(path: string): string {
  return path.trim().replaceAll('\\', '/');
}

export function isAbsoluteSandboxPath(path: string): boolean {
  return /^(?:[A-Za-z]:)?\//.test(path);
}
