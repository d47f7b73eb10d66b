import { join } from 'node:path';
import { build } from 'esbuild';

/** Returns the code that a build writes to "dev/vendor-tool.cjs", for tests that run without a build. */
export async function bundleVendorTool(): Promise<string> {
  const entryPoints = [join(import.meta.dirname, 'tool/main.ts')];
  const { outputFiles } = await build({ entryPoints, bundle: true, platform: 'node', format: 'cjs', write: false });
  return outputFiles[0]!.text;
}
