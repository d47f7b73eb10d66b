import { createHash } from 'node:crypto';
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import {
  AGENT_PACKAGED_RESOURCES,
  AGENT_PROGRAM,
  BUILTIN_RULES_FILE,
  CONFIG_TEMPLATE_FILE,
} from '#shared/agent-files';
import { BUILTIN_RULES, CONFIG_TEMPLATE } from './packaged-files.ts';

export interface AgentLayout {
  /** This program as one CommonJS file. */
  bundle: string;
  /** The resources folder of the installation. */
  resourcesDir: string;
  /** Full path of the Node that runs the program. */
  nodePath: string;
}

/** Lays the agent out like an installation; answers the path of its program. */
export async function layOutAgent({ bundle, resourcesDir, nodePath }: AgentLayout): Promise<string> {
  const program = join(resourcesDir, AGENT_PROGRAM);
  await mkdir(dirname(program), { recursive: true });
  const code = `#!${nodePath}\n${(await readFile(bundle, 'utf8')).replace(/^#!.*\n/, '')}`;
  await writeFile(program, code);
  await chmod(program, 0o755);
  await writeFile(`${program}.sha256`, createHash('sha256').update(code).digest('hex'));
  // Whatever package the folder lies in, the program stays CommonJS.
  await writeFile(join(dirname(program), 'package.json'), '{ "type": "commonjs" }\n');

  const packaged = join(resourcesDir, AGENT_PACKAGED_RESOURCES);
  await mkdir(packaged, { recursive: true });
  await writeFile(join(packaged, CONFIG_TEMPLATE_FILE), CONFIG_TEMPLATE);
  await writeFile(join(packaged, BUILTIN_RULES_FILE), BUILTIN_RULES);
  return program;
}
