import { join } from 'node:path';
import { build } from 'esbuild';
import type { HostFiles } from './host-files.ts';
import { layOutControlHost } from './layout.ts';

/** Builds the host and installs it, for tests that run without a build. */
export async function installTestHost(resourcesDir: string): Promise<HostFiles> {
  const outfile = join(resourcesDir, 'control-host.cjs');
  await build({
    entryPoints: [join(import.meta.dirname, 'main.ts')],
    outfile,
    bundle: true,
    platform: 'node',
    format: 'cjs',
  });
  return layOutControlHost(outfile, resourcesDir);
}
