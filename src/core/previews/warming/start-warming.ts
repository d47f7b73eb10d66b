/*
 * Starts the background warming of document previews unless the setting turns it off, and ties the
 * life of the service to the caller's signal.
 */
import { DOCX_WARM_SCAN_INTERVAL_MS, DocxWarmService, type WarmServiceDeps } from './warm-service.ts';

/** Warms until `signal` aborts. `setting` is the value of `ZARN_DOCX_WARM`. */
export function startDocxPreviewWarming(deps: WarmServiceDeps, setting: string | undefined, signal: AbortSignal): void {
  const value = setting?.trim().toLowerCase();
  if (value === '0' || value === 'false') {
    deps.log(`预热未启用（reason=ZARN_DOCX_WARM=${value}）：不监听工作空间、不做后台转换`);
    return;
  }
  // An already aborted signal fires no later abort event, so the listener below would never stop
  // the service.
  if (signal.aborted) return;
  const service = new DocxWarmService(deps);
  signal.addEventListener('abort', () => service.stop(), { once: true });
  service.start();
  deps.log(`预热已启用 intervalMs=${DOCX_WARM_SCAN_INTERVAL_MS}`);
}
