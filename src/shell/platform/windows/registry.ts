import { execFileSync } from 'node:child_process';
import { decodeRuntimeOutput } from '#shared/lib/decode-runtime-output';
import { runTool, type ToolResult } from '../run-tool.ts';

export const REGISTRY_TIMEOUT_MS = 5000;

export function runRegistryTool(args: string[]): Promise<ToolResult> {
  return runTool('reg.exe', args, { timeoutMs: REGISTRY_TIMEOUT_MS });
}

/** For ASCII values only. See `readRegistryText` for the others. */
export function readRegistryValue(key: string, name: string): string | undefined {
  const output = execFileSync('reg.exe', ['query', key, '/v', name], {
    timeout: REGISTRY_TIMEOUT_MS,
    windowsHide: true,
  });
  return parseRegistryValue(decodeRuntimeOutput(output), name);
}

/** Finds the value in lines such as "    Name    REG_SZ    value". */
export function parseRegistryValue(output: string, name: string): string | undefined {
  for (const line of output.split(/\r?\n/)) {
    const [, found, value] = /^\s+(\S+)\s+REG_(?:EXPAND_)?SZ\s+(.*)$/.exec(line) ?? [];
    if (found === name) return value!.trim();
  }
  return undefined;
}

/** Expands "%NAME%" references and leaves unknown ones unchanged. */
export function expandVariables(text: string, env: NodeJS.ProcessEnv): string {
  return text.replaceAll(/%([^%]+)%/g, (whole, name: string) => env[name] ?? whole);
}
