import { formatError } from '#core/base';
import { delay } from '#shared/lib/async';
import type { AutomationProcess, OfficeTools } from '#shell/platform/office';
import {
  AUTOMATION_EXES,
  type AutomationExe,
  type ReapInput,
  isLeftByAutomation,
  selectNewAutomationProcs,
} from './automation-processes.ts';
import { OfficeCleanupError, type Reporter } from './reporter.ts';

interface ReaperDeps {
  tools: Pick<OfficeTools, 'automation' | 'isAlive' | 'killTree'>;
  reporter: Reporter;
}

const EXIT_POLL_MS = 100;

/** Ends office programs that automation left running. They are children of the system, so no tree kill finds them. */
export class AutomationReaper {
  readonly #deps: ReaperDeps;

  constructor(deps: ReaperDeps) {
    this.#deps = deps;
  }

  /** Returns undefined if the listing failed. */
  listAutomationProcesses(exe: AutomationExe): AutomationProcess[] | undefined {
    try {
      return this.#deps.tools.automation?.listProcesses(AUTOMATION_EXES[exe].processName) ?? [];
    } catch {
      return undefined;
    }
  }

  async reapAfterConversion(input: ReapInput): Promise<void> {
    const { tools, reporter } = this.#deps;
    if (!tools.automation) return;
    const { label, exitMs } = AUTOMATION_EXES[input.exe];
    const findPids = () => {
      const after = this.listAutomationProcesses(input.exe);
      if (!after) throw new Error(`转换后 ${label} 枚举失败，无法确认回收结果`);
      return selectNewAutomationProcs(input, after).map(({ pid }) => pid);
    };
    try {
      if (!input.before) throw new Error(`转换前 ${label} 枚举失败，无法确定回收范围`);
      const deadline = performance.now() + exitMs;
      let pids = findPids();
      while (pids.length > 0 && performance.now() < deadline) {
        await delay(EXIT_POLL_MS);
        pids = findPids();
      }
      if (pids.length === 0) return;
      await Promise.all(pids.map((pid) => tools.killTree(pid)));
      const left = pids.filter((pid) => tools.isAlive(pid));
      if (left.length > 0) throw new Error(`${label} 进程终止失败: ${left.join(',')}`);
      const count = `${pids.length}/${pids.length}`;
      reporter.emit('info', `[office-reap] 转换后回收 ${label} 自动化进程 ${count} 个: ${pids.join(',')}`);
    } catch (error) {
      throw new OfficeCleanupError(`转换后 WPS 回收失败: ${formatError(error)}`, error);
    }
  }

  /** Ends the WPS processes that automation started during earlier runs of the application. */
  async startOrphanWpsSweep(): Promise<void> {
    const { tools, reporter } = this.#deps;
    const runStartedAt = Date.now() - process.uptime() * 1000;
    for (const exe of ['wps', 'wpp'] as const) {
      const processes = this.listAutomationProcesses(exe) ?? [];
      for (const left of processes.filter((each) => isLeftByAutomation(exe, each) && each.createdAt < runStartedAt)) {
        await tools.killTree(left.pid);
        reporter.emit('info', `[office-reap] 启动期清理历史 WPS 自动化残留: ${left.pid}`);
      }
    }
  }
}
