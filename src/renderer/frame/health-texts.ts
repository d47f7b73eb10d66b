import type { HealthPhase, RuntimeHealth } from '#shared/agent/runtime';

const AGENT = 'PelvoDevu';

const PHASE_TEXTS: Record<HealthPhase, string> = {
  unknown: `正在检测 ${AGENT} 运行环境…`,
  probing: `正在检测 ${AGENT}…`,
  preparing: `正在准备 ${AGENT} 运行环境…`,
  'runtime-missing': `${AGENT} 运行时未就绪`,
  'framework-missing': `${AGENT} 未安装`,
  stopped: `${AGENT} 服务未启动`,
  starting: `${AGENT} 服务启动中…`,
  connecting: `正在与 ${AGENT} 建立连接…`,
  running: '',
  error: '运行环境检测失败',
};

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

export function startupText(phase: HealthPhase, waitedSeconds: number): string {
  return `${PHASE_TEXTS[phase]} 已等待 ${formatElapsed(waitedSeconds)}，${startupHint(phase, waitedSeconds)}`;
}

export function failureText({ phase, error }: RuntimeHealth): string {
  return error ? `${PHASE_TEXTS[phase]}：${error}` : PHASE_TEXTS[phase];
}

function startupHint(phase: HealthPhase, waitedSeconds: number): string {
  if (phase === 'preparing') return '首次启动需解压运行时，可能需要约一分钟，请保持应用打开';
  if (waitedSeconds < 60) return '通常需要 10～30 秒';
  return '较慢设备可能需要 1～3 分钟，请保持应用打开';
}

function formatElapsed(seconds: number): string {
  if (seconds < 60) return `${seconds} 秒`;
  return `${Math.floor(seconds / 60)} 分 ${String(seconds % 60).padStart(2, '0')} 秒`;
}
