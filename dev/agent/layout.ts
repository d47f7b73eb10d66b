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
import { BUILTIN_RULES, CONFIG_TEMPLATE } from './packaged-files.ts';

export interface AgentLayout {
  /** This program as one CommonJS file. */
  bundle: string;
  /** The memory program, as one such file too. */
  memoryBundle: string;
  /** The resources folder of the installation. */
  resourcesDir: string;
  /** Full path of the Node that runs the programs. */
  nodePath: string;
}

/** Lays the agent and its memory out like an installation; answers the path of the agent's program. */
export async function layOutAgent({ bundle, memoryBundle, resourcesDir, nodePath }: AgentLayout): Promise<string> {
  const program = join(resourcesDir, AGENT_PROGRAM);
  await layOutProgram(program, bundle, nodePath);
  await layOutProgram(join(resourcesDir, MEMORY_SERVICE), memoryBundle, nodePath);
  // This agent reaches its memory directly; the others only have to be there.
  for (const file of [MEMORY_MCP_SERVER, MEMORY_BRIDGE, MEMORY_CORE]) {
    await mkdir(dirname(join(resourcesDir, file)), { recursive: true });
    await writeFile(join(resourcesDir, file), '');
  }

  const packaged = join(resourcesDir, AGENT_PACKAGED_RESOURCES);
  await mkdir(packaged, { recursive: true });
  await writeFile(join(packaged, CONFIG_TEMPLATE_FILE), CONFIG_TEMPLATE);
  await writeFile(join(packaged, BUILTIN_RULES_FILE), BUILTIN_RULES);
  return program;
}

async function layOutProgram(program: string, bundle: string, nodePath: string): Promise<void> {
  await mkdir(dirname(program), { recursive: true });
  const code = `#!${nodePath}\n${(await readFile(bundle, 'utf8')).replace(/^#!.*\n/, '')}`;
  await writeFile(program, code);
  await chmod(program, 0o755);
  await writeFile(`${program}.sha256`, createHash('sha256').update(code).digest('hex'));
  // Whatever package the folder lies in, the program stays CommonJS.
  await writeFile(join(dirname(program), 'package.json'), '{ "type": "commonjs" }\n');
}
