import type { AutoLaunch } from '../auto-launch.ts';
import { quoteArguments, withoutConsole } from './command-line.ts';
import { runRegistryTool } from './registry.ts';

const VERSION = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion';
const RUN = `${VERSION}\\Run`;
/** Records which entries the user has disabled in Task Manager. */
const APPROVED = `${VERSION}\\Explorer\\StartupApproved\\Run`;
/** An odd first byte means disabled. */
const SWITCHED_OFF = /REG_BINARY\s+[\da-f][13579bdf]/i;

export function createAutoLaunch(registry = runRegistryTool): AutoLaunch {
  const holds = async (id: string) => (await registry(['query', RUN, '/v', id])).code === 0;

  async function change(args: string[]): Promise<void> {
    const { code, stderr } = await registry(args);
    if (code !== 0) throw new Error(stderr.trim() || `reg.exe ended with code ${code}`);
  }

  return {
    async isEnabled({ id }) {
      return (await holds(id)) && !SWITCHED_OFF.test((await registry(['query', APPROVED, '/v', id])).stdout);
    },
    async setEnabled({ id, launch }, enabled) {
      if (!enabled) {
        if (await holds(id)) await change(['delete', RUN, '/v', id, '/f']);
        return;
      }
      await change(['add', RUN, '/v', id, '/t', 'REG_SZ', '/d', quoteArguments(withoutConsole(launch)), '/f']);
      // Fails harmlessly if the user never disabled the entry.
      await registry(['delete', APPROVED, '/v', id, '/f']);
    },
  };
}
