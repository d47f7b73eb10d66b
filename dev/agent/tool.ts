import type { AskUserAnswer } from '#shared/chat/questions';
import type { Fields } from '#shared/lib/fields';
import type { AgentFile } from './agent-record.ts';
import type { Expert } from './expert-packages.ts';
import type { Level, Permissions } from './settings.ts';

export interface AskedQuestion {
  question: string;
  header?: string;
  options?: { label: string; description?: string }[];
  multi_select?: boolean;
  tool_name?: string;
  tool_call_id?: string;
  tool_args?: unknown;
  expert_plan?: object;
  expert_no_plan?: object;
}

export type AskGateway = (method: string, params: Fields) => Promise<Fields>;

export interface ToolContext {
  /** The agent's own folder, which holds its settings and skills. */
  workspace: string;
  projectDir: string;
  /** Additional folders that the task may read. */
  trustedDirs: string[];
  signal: AbortSignal;
  askUser(questions: AskedQuestion[]): Promise<AskUserAnswer[]>;
  /** Like `askUser`, with a request ID that identifies what is being confirmed. */
  confirm(id: string, questions: AskedQuestion[]): Promise<AskUserAnswer[]>;
  readSkill(name: string): string;
  askGateway?: AskGateway;
  experts: { installed(): Expert[]; bind(expert: Expert): void };
  /** Has a member of the conversation's team do the task, and returns their reply. */
  assign(memberId: string, task: string): Promise<string>;
}

export interface ToolResult {
  output: string;
  /** A file created by this call, to show to the user. */
  file?: AgentFile;
  /** Structured output for the desktop app. Not sent to the model. */
  rawOutput?: object;
}

export type Arguments = Record<string, unknown>;

export interface Tool {
  description: string;
  /** Shown instead of the label of the tool's kind. */
  displayName?: string;
  parameters: Record<string, object>;
  required: string[];
  /** "always-ask" can't be remembered. */
  permission?(args: Arguments, context: ToolContext, permissions: Permissions): Level | 'always-ask';
  run(args: Arguments, context: ToolContext): Promise<ToolResult>;
}
