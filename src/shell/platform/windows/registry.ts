/*
 * Runs `reg.exe` with a time limit and fills environment variables into text.
 */
import { runTool, type ToolResult } from '../run-tool.ts';

export const REGISTRY_TIMEOUT_MS = 5000;

export function runRegistryTool(args: string[]): Promise<ToolResult> {
  return runTool('reg.exe', args, { timeoutMs: REGISTRY_TIMEOUT_MS });
}

/** Expands "%NAME%" references and leaves unknown ones unchanged. */
export function expandVariables(text: string, env: NodeJS.ProcessEnv): string {
  // A variable that is set but empty still replaces its reference.
  return text.replaceAll(/%([^%]+)%/g, (whole, name: string) => env[name] ?? whole);
}
