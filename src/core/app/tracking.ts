import { createHash } from 'node:crypto';
import { type Feature, type Log, type NetworkRoutes, type ZoneAddresses, formatError, httpRequest } from '#core/base';
import type { UiPrefs } from '#core/desktop';
import { ANALYTICS_REPORT_PATH, ANALYTICS_SCRIPT_PATH, type TrackingConfig } from '#shared/desktop/tracking';
import type { Platform, Shell } from '#shell';

const TIMEOUT_MS = 10_000;
const DISABLED: TrackingConfig = { enabled: false, machineId: '', idsite: '', serverUrl: '' };

interface TrackingDeps {
  log: Pick<Log, 'warn'>;
  routes: NetworkRoutes;
  platform: Pick<Platform, 'machineId'>;
  shell: Pick<Shell, 'serveScript'>;
  prefs: Pick<UiPrefs, 'getTelemetryEnabled'>;
  addresses(): Pick<ZoneAddresses, 'analytics'>;
}

/** Fetches the analytics script and sends its reports, because the page can't connect to other hosts. */
export function createTracking({ log, routes, platform, shell, prefs, addresses }: TrackingDeps) {
  const quit = new AbortController();
  const allowedService = async () => ((await prefs.getTelemetryEnabled()) ? addresses().analytics : undefined);

  function request(url: string, options: Parameters<typeof httpRequest>[1] = {}) {
    const limits = { timeoutMs: TIMEOUT_MS, signal: quit.signal };
    return routes.requestWithProxyFallback(url, (agent) => httpRequest(url, { ...options, ...limits, agent }));
  }

  async function fetchScript(): Promise<string | undefined> {
    const service = await allowedService();
    if (!service) return undefined;
    const { status, text } = await request(service.script);
    if (status !== 200) throw new Error(`HTTP ${status}`);
    // The script runs next to the bridge, so only the version that the installation names is accepted.
    if (createHash('sha256').update(text).digest('hex') !== service.scriptSha256) throw new Error('校验值不符');
    return text;
  }

  shell.serveScript(ANALYTICS_SCRIPT_PATH, () =>
    fetchScript().catch((error: unknown) => void log.warn(`[tracking] 统计脚本不可用: ${formatError(error)}`)),
  );

  return {
    handlers: {
      app: {
        async getTrackingConfig() {
          const service = await allowedService();
          if (!service) return DISABLED;
          const machineId = await platform.machineId();
          return { enabled: true, machineId, idsite: service.idsite, serverUrl: ANALYTICS_REPORT_PATH };
        },
      },
      tracking: {
        async report(body) {
          const service = await allowedService();
          const headers = { 'Content-Type': 'application/x-www-form-urlencoded' };
          if (service) void request(service.report, { method: 'POST', headers, body }).catch(() => undefined);
        },
      },
    },
    dispose: () => quit.abort(),
  } satisfies Feature;
}
