import { existsSync } from 'node:fs';
import { formatError } from '#core/base';
import type { SweepOptions } from '#shared/files/office-messages';
import { delay } from '#shared/lib/async';
import type { OfficeAutomation, OfficeTools } from '#shell/platform/office';
import {
  AUTOMATION_EXES,
  type AutomationExe,
  type AutomationProcess,
  type ReapInput,
  parseProcList,
  selectNewAutomationProcs,
} from './automation-processes.ts';
import type { ProcessRunner } from './process-runner.ts';
import { OfficeCleanupError, type Reporter } from './reporter.ts';

interface ReaperDeps {
  tools: Pick<OfficeTools, 'automation' | 'isAlive'>;
  runner: Pick<ProcessRunner, 'runOfficeProcess'>;
  reporter: Reporter;
}

/** Lets a program that was told to quit exit by itself. */
const REAP_GRACE_MS = 300;
const ENUM_TIMEOUT_MS = 8000;
const KILL_TIMEOUT_MS = 5000;
const SWEEP_TIMEOUT_MS = 30_000;

/** Ends office programs that automation left running. They are children of the system, so no tree kill finds them. */
export class AutomationReaper {
  readonly #deps: ReaperDeps;

  constructor(deps: ReaperDeps) {
    this.#deps = deps;
  }

  /** Returns undefined if the listing failed. */
  async listAutomationProcesses(exe: AutomationExe, signal?: AbortSignal): Promise<AutomationProcess[] | undefined> {
    const { tools, runner } = this.#deps;
    if (!tools.automation) return [];
    const command = tools.automation.listProcesses(AUTOMATION_EXES[exe].processName);
    const run = await runner.runOfficeProcess(command, { timeoutMs: ENUM_TIMEOUT_MS, signal }).catch(() => undefined);
    return run?.code === 0 ? parseProcList(run.stdout) : undefined;
  }

  async reapAfterConversion(input: ReapInput): Promise<void> {
    const { tools, reporter } = this.#deps;
    if (!tools.automation) return;
    const { label } = AUTOMATION_EXES[input.exe];
    try {
      if (!input.before) throw new Error(`转换前 ${label} 枚举失败，无法确定回收范围`);
      await delay(REAP_GRACE_MS);
      const after = await this.listAutomationProcesses(input.exe);
      if (!after) throw new Error(`转换后 ${label} 枚举失败，无法确认回收结果`);
      const pids = selectNewAutomationProcs(input, after).map(({ pid }) => pid);
      if (pids.length === 0) return;
      await this.#killProcesses(tools.automation, pids, label);
      const count = `${pids.length}/${pids.length}`;
      reporter.emit('info', `[office-reap] 转换后回收 ${label} 自动化进程 ${count} 个: ${pids.join(',')}`);
    } catch (error) {
      throw new OfficeCleanupError(`转换后 WPS 回收失败: ${formatError(error)}`, error);
    }
  }

  /** Ends the automation processes of earlier runs of the application. */
  async startOrphanWpsSweep({ scriptCandidates, logPath }: SweepOptions, signal: AbortSignal): Promise<void> {
    const { tools, runner, reporter } = this.#deps;
    if (!tools.automation) return;
    const script = scriptCandidates.find((path) => existsSync(path));
    if (!script) throw new OfficeCleanupError('未找到 reap-orphan-wps.ps1');
    reporter.emit('info', `[office-reap] 启动期清理历史 WPS 自动化残留: ${script}`);
    try {
      const command = tools.automation.sweep(script, logPath);
      const { code, stderr } = await runner.runOfficeProcess(command, { timeoutMs: SWEEP_TIMEOUT_MS, signal });
      if (code !== 0) throw new Error(`清理脚本退出码 ${code}: ${stderr.trim()}`);
    } catch (error) {
      if (!signal.aborted) throw new OfficeCleanupError(`启动期 WPS 清理失败: ${formatError(error)}`, error);
    }
  }

  async #killProcesses(automation: OfficeAutomation, pids: number[], label: string): Promise<void> {
    const kills = await Promise.allSettled(pids.map((pid) => this.#runTaskkill(automation, pid)));
    const failures = kills.flatMap((kill) => (kill.status === 'rejected' ? formatError(kill.reason) : []));
    if (failures.length > 0) throw new OfficeCleanupError(`${label} 进程回收失败: ${failures.join('; ')}`);
  }

  async #runTaskkill(automation: OfficeAutomation, pid: number): Promise<void> {
    const { tools, runner } = this.#deps;
    const { code, stderr } = await runner.runOfficeProcess(automation.killTree(pid), { timeoutMs: KILL_TIMEOUT_MS });
    if (code !== 0 && tools.isAlive(pid)) throw new Error(`PID ${pid} 终止失败，退出码 ${code}: ${stderr.trim()}`);
  }
}
