import { hostname } from 'node:os';
import { expect, test } from 'vitest';
import { getDeviceInfo, resolveSandboxSystem, setActiveDeviceName, setActiveDeviceUid } from './device-info.ts';

test('the device id changes with the account, and the machine id is read once', async () => {
  await expect(getDeviceInfo(() => Promise.reject(new Error('not yet')))).rejects.toThrow('not yet');
  expect(await getDeviceInfo(async () => 'machine')).toMatchObject({ deviceId: 'machine', deviceName: hostname() });
  setActiveDeviceUid('u1');
  setActiveDeviceName('书房');
  expect(await getDeviceInfo(async () => 'other')).toMatchObject({ deviceId: 'machine_u1', deviceName: '书房' });
  setActiveDeviceUid(null);
  expect((await getDeviceInfo(async () => 'other')).deviceId).toBe('machine');
});

test.each([
  ['win32', ' Windows 11 Home China ', '', 'Windows 11 Home China'],
  ['win32', '', '10.0.22000', 'Windows 11'],
  ['win32', ' ', ' 10.0.19045 ', 'Windows 10'],
  ['win32', '', '10.0.9999', 'windows'],
  ['win32', '', '6.3.22000', 'windows'],
  ['win32', '', '10.0', 'windows'],
  ['darwin', 'x', '1.2.3', 'macos'],
  ['linux', 'x', '1.2.3', 'linux'],
])('labels the system %s %j %j as %s', (platform, version, release, label) => {
  expect(resolveSandboxSystem(platform, version, release)).toBe(label);
});
