// Where the Command Line Tools are, and the environment in which a tool finds them.
import { existsSync } from 'node:fs';
import { join } from 'node:path';

export const CLT_TARGET_DIR = 'ovq-command-line-tools';

/** An earlier SDK may have left these pointing at folders that are gone. The candidates are under the SDK's home. */
const CLT_ENV_PATH_REPAIRS: Record<string, string[]> = {
  TELVO_TOOLCHAIN_HOME: ['default/toolchains', 'toolchains'],
  TELVO_NDK_HOME: ['default/native', 'native'],
};

function resolveCltRoot(homeDir: string): string | undefined {
  const root = join(homeDir, CLT_TARGET_DIR);
  return existsSync(join(root, 'sdk')) ? root : undefined;
}

export function cltPrereqReady(homeDir: string): boolean {
  return resolveCltRoot(homeDir) !== undefined;
}

/** Returns undefined while the tools are missing. */
export function cltEnvironment(homeDir: string, inherited: NodeJS.ProcessEnv): NodeJS.ProcessEnv | undefined {
  const root = resolveCltRoot(homeDir);
  if (!root) return undefined;
  const sdkHome = join(root, 'sdk');
  const env: NodeJS.ProcessEnv = { ...inherited, TELVO_SDK_HOME: inherited.TELVO_SDK_HOME || sdkHome };
  for (const [name, candidates] of Object.entries(CLT_ENV_PATH_REPAIRS)) {
    const value = env[name]?.trim();
    if (!value || existsSync(value)) continue;
    const repaired = candidates.map((path) => join(sdkHome, path)).find((path) => existsSync(path));
    if (repaired) env[name] = repaired;
    else delete env[name];
  }
  return env;
}
