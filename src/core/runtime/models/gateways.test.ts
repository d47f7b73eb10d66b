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
  ['https://prod.example/other', true],
  ['http://localhost:8080/v1', true],
  ['http://127.1:8080/v1', true],
  ['http://[::1]/v1', true],
  ['http://10.1.2.3/v1', true],
  ['http://172.31.0.1/v1', true],
  ['http://192.168.0.9/v1', true],
  ['http://prod.example/model/v1', false],
  ['https://prod.example.attacker.example/v1', false],
  ['https://prod.example@attacker.example/v1', false],
  ['http://203.0.113.7/v1', false],
  ['http://172.32.0.1/v1', false],
  ['http://169.254.169.254/', false],
  ['http://[2001:db8::1]/v1', false],
  ['not an address', false],
  ['', false],
])('uses the account credential for "%s": %s', (apiBase, expected) => {
  expect(gateways.usesLoginCredential(apiBase)).toBe(expected);
});
