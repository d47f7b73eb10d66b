import type { AutoLaunch } from '../auto-launch.ts';
import { quoteArguments, withoutConsole } from './command-line.ts';
import { readBytes, readText, remove, writeText } from './native/registry.ts';

const VERSION = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion';
const RUN = `${VERSION}\\Run`;
/** Records which entries the user has disabled in Task Manager: their first byte is odd. */
const APPROVED = `${VERSION}\\Explorer\\StartupApproved\\Run`;

export const autoLaunch: AutoLaunch = {
  async isEnabled({ id }) {
    const [state = 0] = readBytes(APPROVED, id) ?? [];
    return readText(RUN, id) !== undefined && state % 2 === 0;
  },
  async setEnabled({ id, launch }, enabled) {
    if (!enabled) return remove(RUN, id);
    writeText(RUN, id, quoteArguments(withoutConsole(launch)));
    remove(APPROVED, id);
  },
};
