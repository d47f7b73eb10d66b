import type { Log } from '../log/logger.ts';

/** A crash of one of the shell's own processes, such as the window's browser. */
export interface ShellCrash {
  type: string;
  reason: string;
  /** Absent if unknown. */
  exitCode?: number;
  name?: string;
  serviceName?: string;
}

export function auditShellCrash(log: Pick<Log, 'error' | 'writeAudit'>, crash: ShellCrash): void {
  const { type, reason, exitCode, name, serviceName } = crash;
  const names = (name ? ` name=${name}` : '') + (serviceName ? ` service=${serviceName}` : '');
  log.error(`[crash] child type=${type} reason=${reason} exitCode=${exitCode ?? '?'}${names}`);
  const details = { type, reason, exitCode, ...(name && { name }), ...(serviceName && { service: serviceName }) };
  log.writeAudit({ event: 'app.child-crash', source: 'main', result: 'failed', details });
}
