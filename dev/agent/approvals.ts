import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseJson } from '#shared/lib/json';

export const APPROVAL_OPTIONS = [
  { label: '本次允许', description: '仅本次授权执行' },
  { label: '会话内记住', description: '本次会话内自动放行同类操作' },
  { label: '永久记住', description: '写回磁盘，所有会话均自动放行' },
  { label: '拒绝', description: '拒绝执行此工具' },
];

/** Tool approvals remembered for a session or permanently. */
export class Approvals {
  readonly #path: string;
  readonly #bySession = new Map<string, Set<string>>();

  constructor(workspace: string) {
    this.#path = join(workspace, 'agent', 'approved-tools.json');
  }

  has(sessionId: string, tool: string): boolean {
    return this.#bySession.get(sessionId)?.has(tool) || this.#always().includes(tool);
  }

  /** Records the user's choice and returns whether the call is allowed. */
  decide(sessionId: string, tool: string, choice: string | undefined): boolean {
    if (choice === '会话内记住') {
      const tools = this.#bySession.get(sessionId) ?? new Set();
      this.#bySession.set(sessionId, tools.add(tool));
    } else if (choice === '永久记住') {
      writeFileSync(this.#path, JSON.stringify([...this.#always(), tool]));
    }
    return APPROVAL_OPTIONS.some((option) => option.label === choice && choice !== '拒绝');
  }

  #always(): string[] {
    if (!existsSync(this.#path)) return [];
    // Treat a corrupt file as empty, so the user is asked again.
    return (parseJson(readFileSync(this.#path, 'utf8')) ?? []) as string[];
  }
}
