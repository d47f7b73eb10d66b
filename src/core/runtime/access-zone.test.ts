import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { AccessZoneSetting } from './access-zone.ts';

const log = { info: () => {}, warn: () => {}, error: () => {}, writeAudit: () => {} };
let dataDir: string;

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'zone-'));
});
afterEach(() => rm(dataDir, { recursive: true, force: true }));

async function open(flavor: 'prod' | 'debug'): Promise<AccessZoneSetting> {
  const setting = new AccessZoneSetting({ dataDir, flavor, log });
  await setting.load();
  return setting;
}

test('persists the zone, and locks a production build to prod', async () => {
  const setting = await open('debug');
  expect(setting.getAccessZone()).toBe('prod');
  await expect(setting.setAccessZone('mars')).rejects.toThrow('非法接入区域: mars');
  await setting.setAccessZone('green');
  expect((await open('debug')).getAccessZone()).toBe('green');

  const locked = await open('prod');
  expect(locked.getAccessZone()).toBe('prod');
  await expect(locked.setAccessZone('green')).rejects.toThrow('现网包接入区域已锁定为现网，不可切换');
});

test('falls back to the default when the file is corrupt', async () => {
  await writeFile(join(dataDir, 'access-zone.json'), '{"zone": "gre');
  expect((await open('debug')).getAccessZone()).toBe('prod');
});
