import { readFile, readdir } from 'node:fs/promises';

export interface RunningProcess {
  pid: number;
  command: string;
  environment: string;
}

/** Every process whose command line or environment names the folder. */
export async function processesOf(folder: string): Promise<RunningProcess[]> {
  const pids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name) && Number(name) !== process.pid);
  const found = await Promise.all(
    pids.map(async (pid) => {
      const [command = '', environment = ''] = await Promise.all(
        ['cmdline', 'environ'].map((file) => readFile(`/proc/${pid}/${file}`, 'utf8').catch(() => '')),
      );
      return { pid: Number(pid), command: command.replaceAll('\0', ' ').trim(), environment };
    }),
  );
  return found.filter(({ command, environment }) => command.includes(folder) || environment.includes(folder));
}
