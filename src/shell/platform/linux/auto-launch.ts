import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { AutoLaunch, AutoLaunchEntry } from '../auto-launch.ts';

/** Desktops mark an entry like this when the user disables it in their settings. */
const SWITCHED_OFF = /^\s*(?:Hidden\s*=\s*true|X-GNOME-Autostart-enabled\s*=\s*false)\s*$/m;

/** Manages desktop entries in the XDG autostart folder. */
export function createAutoLaunch(configDir: string, env: NodeJS.ProcessEnv): AutoLaunch {
  const fileOf = ({ id }: AutoLaunchEntry) => join(configDir, 'autostart', `${id}.desktop`);
  // The user may have chosen the browser in a terminal, whose variables the desktop's session doesn't have.
  const prefix = env.ZARN_BROWSER ? ['env', `ZARN_BROWSER=${env.ZARN_BROWSER}`] : [];
  return {
    async isEnabled(entry) {
      const text = await readFile(fileOf(entry), 'utf8').catch(() => undefined);
      return text !== undefined && !SWITCHED_OFF.test(text);
    },
    async setEnabled(entry, enabled) {
      const file = fileOf(entry);
      if (!enabled) return rm(file, { force: true });
      await mkdir(dirname(file), { recursive: true });
      await writeFile(file, desktopEntry({ ...entry, launch: [...prefix, ...entry.launch] }));
    },
  };
}

function desktopEntry({ name, launch }: AutoLaunchEntry): string {
  return `[Desktop Entry]\nType=Application\nName=${name}\nExec=${launch.map(quoteArgument).join(' ')}\nTerminal=false\n`;
}

/** Quotes for the command line, then escapes again as a desktop entry value. */
function quoteArgument(argument: string): string {
  const quoted = `"${argument.replaceAll(/["`$\\]/g, String.raw`\$&`)}"`;
  return quoted.replaceAll('\\', '\\\\').replaceAll('%', '%%');
}
