import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { BUILD_FLAVOR, withoutCoreSecrets } from '#core/base';
import { programCommand } from '#shared/agent/program-command';
import { fieldsOf } from '#shared/lib/fields';

const MAX_PROBE_OUTPUT = 65_536;

/** How ready the machine is for remote desktop sessions. */
export interface HostProbeReport {
  ok: boolean;
  error?: string;
  rdpEnabled: boolean;
  singleSessionPerUser: boolean;
  termServiceRunning: boolean;
  currentSessionId: number;
  interactiveSessions: number;
  mstscPath: string | null;
  childSessionsEnabled?: boolean;
  hostProtocol?: number;
  multiSessionHint: 'likely' | 'unlikely' | 'unknown';
}

export function spawnHost(exe: string, args: string[], variables: Record<string, string> = {}) {
  const [command, commandArgs] = BUILD_FLAVOR === 'debug' ? programCommand(exe, args) : [exe, args];
  const env = { ...withoutCoreSecrets(), ...variables };
  return spawn(command, commandArgs, { env, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
}

export async function probeHost(exe: string): Promise<HostProbeReport> {
  const child = spawnHost(exe, ['--probe']);
  let output = '';
  child.stdout.setEncoding('utf8').on('data', (text: string) => (output = (output + text).slice(-MAX_PROBE_OUTPUT)));
  child.stderr.resume();
  await once(child, 'close');
  if (child.exitCode !== 0) throw new Error(`ruzuza-zeri --probe 退出码 ${child.exitCode}`);
  return parseProbeOutput(output);
}

export function parseProbeOutput(output: string): HostProbeReport {
  const [start, end] = [output.indexOf('{'), output.lastIndexOf('}')];
  if (start < 0 || end <= start) throw new Error('ruzuza-zeri --probe 输出中未找到 JSON');
  const report = fieldsOf(JSON.parse(output.slice(start, end + 1)));
  const { error, mstscPath, childSessionsEnabled, hostProtocol, multiSessionHint: hint } = report;
  const count = (value: unknown) => (typeof value === 'number' ? value : -1);
  return {
    ok: report.ok === true,
    ...(typeof error === 'string' && { error }),
    rdpEnabled: report.rdpEnabled === true,
    singleSessionPerUser: report.singleSessionPerUser === true,
    termServiceRunning: report.termServiceRunning === true,
    currentSessionId: count(report.currentSessionId),
    interactiveSessions: count(report.interactiveSessions),
    mstscPath: typeof mstscPath === 'string' ? mstscPath : null,
    ...(typeof childSessionsEnabled === 'boolean' && { childSessionsEnabled }),
    ...(typeof hostProtocol === 'number' && { hostProtocol }),
    multiSessionHint: hint === 'likely' || hint === 'unlikely' ? hint : 'unknown',
  };
}
