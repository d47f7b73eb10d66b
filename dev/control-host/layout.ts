import { dirname, join } from 'node:path';
import { CONTROL_HOST_FILE } from '#shared/desktop/control-host';
import { layOutProgram } from '../agent/layout.ts';
import { HostFiles } from './host-files.ts';

/** Installs the bundle as the host. It is a script under the executable's name, which Windows can't start. */
export async function layOutControlHost(bundle: string, resourcesDir: string): Promise<HostFiles> {
  const program = join(resourcesDir, CONTROL_HOST_FILE);
  await layOutProgram(program, bundle, process.execPath);
  return new HostFiles(dirname(program));
}
