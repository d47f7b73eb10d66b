import { expect, test } from 'vitest';
import { ModelGateways } from './gateways.ts';

const gateways = new ModelGateways(
  {
    prod: { modelApi: 'https://prod.example/model/v1' },
    green: { modelApi: 'https://green.example/model/v1' },
    blue: { modelApi: 'https://green.example/model/v1' },
  },
  () => 'green',
);

test.each([
  ['https://prod.example/other', false],
  ['http://localhost:8080/v1', false],
  ['http://127.1:8080/v1', false],
  ['http://[::1]/v1', false],
  ['http://10.1.2.3/v1', false],
  ['http://172.31.0.1/v1', false],
  ['http://192.168.0.9/v1', false],
  ['http://prod.example/model/v1', true],
  ['https://prod.example.attacker.example/v1', true],
  ['https://prod.example@attacker.example/v1', true],
  ['http://203.0.113.7/v1', true],
  ['http://172.32.0.1/v1', true],
  ['http://169.254.169.254/', true],
  ['http://[2001:db8::1]/v1', true],
  ['not an address', true],
  ['', true],
])('needs an API key for "%s": %s', (apiBase, expected) => {
  expect(gateways.needsApiKey(apiBase)).toBe(expected);
});
