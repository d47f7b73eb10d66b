import { expect, test } from 'vitest';
import { HealthRecord } from './health-record.ts';

const log = { info: () => {}, warn: () => {}, error: () => {}, writeAudit: () => {} };
const connection = { framework: 'rezuvevoviz', checkedAt: 1 } as const;

test('measures startup time from the first attempt until the agent is connected', () => {
  const health = new HealthRecord(log, () => {});
  health.beginStartup();
  const { startupStartedAt } = health.current();
  expect(startupStartedAt).toBeGreaterThan(0);

  health.set('error', { error: 'disk full' });
  expect(health.current()).not.toHaveProperty('startupStartedAt');
  health.beginStartup();
  expect(health.acceptProcessHealth({ phase: 'running' })).toMatchObject({ phase: 'connecting', startupStartedAt });

  health.acceptFrameworkHealth({ ...connection, phase: 'running', framework: 'cloud' });
  expect(health.current().phase).toBe('connecting');
  health.acceptFrameworkHealth({ ...connection, phase: 'running' });
  expect(health.acceptProcessHealth({ phase: 'running' }).phase).toBe('running');
  expect(health.acceptProcessHealth({ phase: 'stopped' })).not.toHaveProperty('startupStartedAt');
  expect(health.acceptProcessHealth({ phase: 'running' }).phase).toBe('connecting');
});

test('a process that runs but hangs stays an error until it responds', () => {
  const health = new HealthRecord(log, () => {});
  health.acceptFrameworkHealth({ ...connection, phase: 'running' });
  health.acceptFrameworkHealth({ ...connection, phase: 'error', error: '没有响应' });
  expect(health.acceptProcessHealth({ phase: 'running' })).toMatchObject({ phase: 'error', error: '没有响应' });
  health.acceptFrameworkHealth({ ...connection, phase: 'running' });
  expect(health.acceptProcessHealth({ phase: 'running' })).not.toHaveProperty('error');
  expect(health.current().phase).toBe('running');
});
