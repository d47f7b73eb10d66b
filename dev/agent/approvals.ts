import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseJson } from '#shared/lib/json';
import type { Dialect } from '../dialect.ts';
import { allowForGood } from './settings.ts';

export const APPROVAL_OPTIONS = [
  { label: '本次允许', description: '仅本次授权执行' },
  { label: '会话内记住', description: '本次会话内自动放行同类操作' },
  { label: '永久记住', description: '写回磁盘，所有会话均自动放行' },
  { label: '拒绝', description: '拒绝执行此工具' },
];

interface Call {
  sessionId: string;
  tool: string;
  args: object;
}

/**
 * Remembers a tool for a session, but permanently only a call that is exactly the same. In the alternate dialect, the agent
 * permanently allows all commands or all files, in its settings.
 */
export class Approvals {
  readonly #workspace: string;
  readonly #dialect: Dialect;
  readonly #path: string;
  readonly #bySession = new Map<string, Set<string>>();

  constructor(workspace: string, dialect: Dialect = 'usual') {
    this.#workspace = workspace;
    this.#dialect = dialect;
    this.#path = join(workspace, 'agent', 'approved-tools.json');
  }

  has(call: Call): boolean {
    return this.#bySession.get(call.sessionId)?.has(call.tool) || this.#always().includes(textOf(call));
  }

  /** Records the user's choice and returns whether the call is allowed. */
  decide(call: Call, choice: string | undefined): boolean {
    const { sessionId, tool } = call;
    if (choice === '会话内记住') {
      const tools = this.#bySession.get(sessionId) ?? new Set();
      this.#bySession.set(sessionId, tools.add(tool));
    } else if (choice === '永久记住' && this.#dialect === 'alternate') {
      allowForGood(this.#workspace, tool === 'run_command' ? ['bash'] : ['read', 'write']);
    } else if (choice === '永久记住') {
      writeFileSync(this.#path, JSON.stringify([...this.#always(), textOf(call)]));
    }
    return APPROVAL_OPTIONS.some((option) => option.label === choice && choice !== '拒绝');
  }

  #always(): string[] {
    if (!existsSync(this.#path)) return [];
    // Treat a corrupt file as empty, so the user is asked again.
    return (parseJson(readFileSync(this.#path, 'utf8')) ?? []) as string[];
  }
}

function textOf({ tool, args }: Call): string {
  return `${tool} ${JSON.stringify(args)}`;
}
