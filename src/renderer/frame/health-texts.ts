/*
 * Turns the runtime's phase, waiting time and framework into the sentences for startup and
 * failure, and tells which phases count as starting, unanswered or repairable. A startup text
 * joins a phase sentence with a hint, and the visible form puts the elapsed time between them.
 * Nothing here keeps a clock, so the caller passes the seconds waited and calls again for the text
 * to advance.
 */
import { AGENT_START_LIMIT_MS, type FrameworkId, type HealthPhase, type RuntimeHealth } from '#shared/agent/runtime';
import { twoDigits } from '#shared/lib/format-time';

function frameworkLabel(framework: FrameworkId | undefined): string {
  return framework === 'cloud' ? '云端服务' : 'PelvoDevu';
}

function phaseText(phase: HealthPhase, label: string): string {
  const texts: Partial<Record<HealthPhase, string>> = {
    unknown: `正在检测 ${label} 运行环境…`,
    probing: `正在检测 ${label}…`,
    preparing: `正在准备 ${label} 运行环境…`,
    'runtime-missing': `${label} 运行时未就绪`,
    'framework-missing': `${label} 未安装`,
    stopped: `${label} 服务未启动`,
    starting: `${label} 服务启动中…`,
    connecting: `正在与 ${label} 建立连接…`,
    degraded: `${label} 运行状态异常`,
    error: '运行环境检测失败',
  };
  // A phase without an entry comes out as its raw identifier, not as `undefined`.
  return texts[phase] ?? phase;
}

const REPAIRABLE_PHASES: ReadonlySet<HealthPhase> = new Set(['runtime-missing', 'framework-missing', 'error']);

/**
 * `stopped` counts as starting up too, so a service that hasn't been started isn't treated as a
 * failure here.
 */
const STARTUP_PHASES: ReadonlySet<HealthPhase> = new Set([
  'unknown',
  'probing',
  'preparing',
  'stopped',
  'starting',
  'connecting',
]);

export function isStartingUp(phase: HealthPhase): boolean {
  return STARTUP_PHASES.has(phase);
}

/** Whether the agent's process runs, but has left the connection unanswered for too long. A repair would stop it. */
export function isUnanswered(phase: HealthPhase | undefined, waitedSeconds: number): boolean {
  // A wait of exactly the limit doesn't count yet.
  return phase === 'connecting' && waitedSeconds * 1000 > AGENT_START_LIMIT_MS;
}

export function startupText(phase: HealthPhase, waitedSeconds: number, framework?: FrameworkId): string {
  return `${phaseText(phase, frameworkLabel(framework))} 已等待 ${formatElapsed(waitedSeconds)}，${startupHint(phase, waitedSeconds)}`;
}

/** What screen readers say. Every change is read out, so this doesn't count the seconds. */
export function spokenStartupText(phase: HealthPhase, waitedSeconds: number, framework?: FrameworkId): string {
  return `${phaseText(phase, frameworkLabel(framework))} ${startupHint(phase, waitedSeconds)}`;
}

export function failureText({ phase, error, framework }: RuntimeHealth): string {
  return phaseText(phase, frameworkLabel(framework)) + (error ? `：${error}` : '');
}

/**
 * The cloud framework is never repairable, whatever its phase. A missing framework counts as
 * local.
 */
export function isRepairable({ phase, framework }: RuntimeHealth): boolean {
  return framework !== 'cloud' && REPAIRABLE_PHASES.has(phase);
}

function startupHint(phase: HealthPhase, waitedSeconds: number): string {
  // Must come first, since unpacking has its own hint at any waiting time. Below, 60 seconds
  // already gives the second hint and 180 the third.
  if (phase === 'preparing') return '首次启动需解压运行时，可能需要约一分钟，请保持应用打开';
  if (waitedSeconds < 60) return '通常需要 10～30 秒';
  if (waitedSeconds < 180) return '较慢设备可能需要 1～3 分钟，请保持应用打开';
  return '这次启动比较慢，仍在进行，请保持应用打开';
}

function formatElapsed(seconds: number): string {
  if (seconds < 60) return `${seconds} 秒`;
  // For 200 seconds this gives 3 and 20. Minutes aren't carried into hours.
  return `${Math.floor(seconds / 60)} 分 ${twoDigits(seconds % 60)} 秒`;
}
