import type { TestComputer } from '../support/application.ts';
import { type RunningProcess, processesOf } from '../support/processes.ts';

const isBrowser = (command: string) => command.includes('--user-data-dir=') && !command.includes('--type=');

/** The processes that can be killed, by role. */
const ROLES: Record<string, (running: RunningProcess, computer: TestComputer) => boolean> = {
  core: ({ pid }, computer) => pid === computer.pid,
  window: ({ command }, { profileDir }) => isBrowser(command) && command.includes(`${profileDir} `),
  'page browser': ({ command }, { profileDir }) => isBrowser(command) && !command.includes(`${profileDir} `),
  agent: ({ command }) => command.includes('--desktop-run-agent'),
  gateway: ({ command }) => command.includes('--desktop-run-gateway'),
  memory: ({ command }) => command.includes('ostrum_memory_service'),
  converter: ({ command }) => command.includes('soffice'),
  'connector tool': ({ command }) => /connectors-v2|znw-/.test(command),
};

export const ROLE_NAMES = Object.keys(ROLES);

const find = (role: string, computer: TestComputer) =>
  processesOf(computer.dir).filter((running) => ROLES[role]!(running, computer));

export const isRunning = (role: string, computer: TestComputer) => find(role, computer).length > 0;

/** Returns whether there was a process to kill. */
export function kill(role: string, computer: TestComputer): boolean {
  const victims = find(role, computer);
  for (const { pid } of victims) {
    try {
      process.kill(pid, 'SIGKILL');
    } catch {
      // It has ended by itself.
    }
  }
  return victims.length > 0;
}
