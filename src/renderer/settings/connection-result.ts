import type { ProxyTestResult } from '#shared/network/network';

/** Formats a connection test result for the user. */
export function describeTest({ ok, via, latencyMs, error = '', postError }: ProxyTestResult): string {
  if (ok) return `连接正常（${via}，${latencyMs} 毫秒）`;
  // No request was sent because the URL is invalid.
  if (!via) return error;
  if (postError) return `可以打开，但不能提交数据（${via}）：${describeFailure(postError)}`;
  return `连接失败（${via}）：${describeFailure(error)}`;
}

/** The host in the error is the proxy's if the proxy is unreachable. */
const FAILURES: [RegExp, (place: string) => string][] = [
  [/(?:ENOTFOUND|EAI_AGAIN) (\S+)/, (host) => `找不到主机 ${host}`],
  [/ECONNREFUSED (\S+)/, (address) => `${address} 拒绝了连接`],
  [/(?:ETIMEDOUT|EHOSTUNREACH|ENETUNREACH) (\S+)/, (address) => `${address} 没有响应`],
  [/ECONNRESET|socket hang up/, () => '连接被中断'],
  [/certificate/i, () => '网站的证书不受信任'],
];

function describeFailure(error: string): string {
  for (const [pattern, describe] of FAILURES) {
    const match = pattern.exec(error);
    if (match) return describe(match[1] ?? '');
  }
  return error || '原因不明';
}
