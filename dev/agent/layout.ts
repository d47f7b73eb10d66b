import { createHash } from 'node:crypto';
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import {
  AGENT_PACKAGED_RESOURCES,
  AGENT_PROGRAM,
  BUILTIN_RULES_FILE,
  CONFIG_TEMPLATE_FILE,
  MEMORY_BRIDGE,
  MEMORY_CORE,
  MEMORY_MCP_SERVER,
  MEMORY_SERVICE,
} from '#shared/agent/agent-files';
import { programFile } from '#shared/agent/program-command';
import { BUILTIN_RULES, CONFIG_TEMPLATE } from './packaged-files.ts';

export interface AgentLayout {
  /** Path of the agent's CommonJS bundle. */
  bundle: string;
  /** Path of the memory service's CommonJS bundle. */
  memoryBundle: string;
  /** The resources folder of the installation. */
  resourcesDir: string;
  /** Absolute path of the Node executable, used in the shebang line. */
  nodePath: string;
}

/** Writes the agent and memory service in the layout of an installation. Returns the agent executable's path. */
export async function layOutAgent({ bundle, memoryBundle, resourcesDir, nodePath }: AgentLayout): Promise<string> {
  const program = join(resourcesDir, programFile(AGENT_PROGRAM));
  await layOutProgram(program, bundle, nodePath);
  await layOutProgram(join(resourcesDir, programFile(MEMORY_SERVICE)), memoryBundle, nodePath);
  // This agent doesn't use these files, but the app requires them to exist.
  for (const file of [programFile(MEMORY_MCP_SERVER), MEMORY_BRIDGE, MEMORY_CORE]) {
    await mkdir(dirname(join(resourcesDir, file)), { recursive: true });
    await writeFile(join(resourcesDir, file), '');
  }

  const packaged = join(resourcesDir, AGENT_PACKAGED_RESOURCES);
  await mkdir(packaged, { recursive: true });
  await writeFile(join(packaged, CONFIG_TEMPLATE_FILE), CONFIG_TEMPLATE);
  await writeFile(join(packaged, BUILTIN_RULES_FILE), BUILTIN_RULES);
  return program;
}

export async function layOutProgram(program: string, bundle: string, nodePath: string): Promise<void> {
  await mkdir(dirname(program), { recursive: true });
  const code = `#!${nodePath}\n${(await readFile(bundle, 'utf8')).replace(/^#!.*\n/, '')}`;
  await writeFile(program, code);
  await chmod(program, 0o755);
  await writeFile(`${program}.sha256`, createHash('sha256').update(code).digest('hex'));
  // Forces CommonJS even inside an ES module package.
  await writeFile(join(dirname(program), 'package.json'), '{ "type": "commonjs" }\n');
}
