import { expect, it } from 'vitest';
import { toolOutputLooksFailed, toolPayloadLooksFailed } from './tool-failures.ts';

it.each<[unknown, boolean | undefined]>([
  [{ success: true, is_error: true, status: 'failed' }, false],
  [{ ok: false }, true],
  [{ isError: true }, true],
  [{ status: ' Failed ' }, true],
  [{ status: 'done' }, undefined],
  [[{ ok: false }], undefined],
  ['error', undefined],
])('detects tool failure from the record %j', (payload, failed) => {
  expect(toolPayloadLooksFailed(payload)).toBe(failed);
});

it.each<[unknown, boolean]>([
  ["success=False data=None error=''", true],
  ['success = FALSE error=broken', true],
  ['SUCCESS=TRUE', false],
  ['success=Falsehood', false],
  ['用户拒绝', true],
  ['用户拒绝 太危险', true],
  ['用户拒绝了', false],
  ['', false],
  [{ ok: false, error: 'x' }, true],
  [{ success: true, ok: false, error: 'x' }, false],
  [{ rows: [] }, false],
])('detects tool failure from the output %j', (output, failed) => {
  expect(toolOutputLooksFailed(output)).toBe(failed);
});
