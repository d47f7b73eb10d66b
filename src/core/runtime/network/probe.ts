import type { Agent } from 'node:http';
import { openRequest } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import { ProxyRefusalError, describeRefusal } from './proxy-agent.ts';

export interface ProbeOptions {
  timeoutMs?: number;
  method?: 'GET' | 'POST';
  body?: string;
}

export interface ProxyProbeResult {
  ok: boolean;
  status?: number;
  latencyMs: number;
  error?: string;
}

/** Any response from the service counts as success. Never rejects. */
export async function probeViaAgent(
  url: string,
  agent: Agent | undefined,
  { timeoutMs = 10_000, method = 'GET', body }: ProbeOptions = {},
): Promise<ProxyProbeResult> {
  const startedAt = performance.now();
  const latencyMs = () => Math.round(performance.now() - startedAt);
  const signal = AbortSignal.timeout(timeoutMs);
  const headers = {
    'user-agent': 'pelvodevu-proxy-probe',
    ...(body !== undefined && { 'content-type': 'application/json' }),
  };
  try {
    const response = await openRequest(new URL(url), { method, headers, body, agent, signal });
    // Neither the body nor the connection is needed.
    response.destroy();
    const status = response.statusCode ?? 0;
    if (status === 407) return { ok: false, status, latencyMs: latencyMs(), error: describeRefusal(status) };
    return { ok: true, status, latencyMs: latencyMs() };
  } catch (error) {
    if (signal.aborted) return { ok: false, latencyMs: latencyMs(), error: `请求超时（${timeoutMs / 1000}s）` };
    const status = error instanceof ProxyRefusalError ? { status: error.status } : {};
    return { ok: false, ...status, latencyMs: latencyMs(), error: errorMessage(error) };
  }
}
