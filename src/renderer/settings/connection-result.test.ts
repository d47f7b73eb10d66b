import { expect, test } from 'vitest';
import { describeTest } from './connection-result.ts';

const via = '经手动代理';

test.each([
  [{ ok: true, via, status: 503, latencyMs: 12, postLatencyMs: 9 }, '连接正常（经手动代理，12 毫秒）'],
  [{ ok: false, via: '', error: '请输入要测试的网址' }, '请输入要测试的网址'],
  [{ ok: false, via, error: 'getaddrinfo ENOTFOUND proxy.test' }, '连接失败（经手动代理）：找不到主机 proxy.test'],
  [{ ok: false, via, error: 'connect ECONNREFUSED 10.0.0.8:80' }, '连接失败（经手动代理）：10.0.0.8:80 拒绝了连接'],
  [{ ok: false, via, error: '请求超时（10s）' }, '连接失败（经手动代理）：请求超时（10s）'],
  [{ ok: false, via, status: 200, postError: 'socket hang up' }, '可以打开，但不能提交数据（经手动代理）：连接被中断'],
] as const)('%j', (result, text) => {
  expect(describeTest(result)).toBe(text);
});
