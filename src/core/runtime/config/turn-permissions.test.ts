/*
 * Drives overlapping turns through a fake writer and checks which profile ends up in force. The
 * writer's result, whether anything changed, is what the caller receives as the need to reload.
 */
import { expect, test } from 'vitest';
import type { PermissionProfile } from '#shared/chat/permission';
import { TurnPermissions } from './turn-permissions.ts';

test('applies the strictest profile among the running turns', async () => {
  let inForce: PermissionProfile | undefined;
  const turns = new TurnPermissions(async (profile) => {
    const changed = profile !== inForce;
    inForce = profile;
    return changed;
  });

  expect(await turns.begin('a', 'full_access')).toBe(true);
  expect(await turns.begin('b', 'default')).toBe(true);
  // The new turn is looser than "b", so "default" is applied again and nothing changes.
  expect(await turns.begin('c', 'auto_approve')).toBe(false);
  expect(inForce).toBe('default');
  expect(await turns.end('b')).toBe(true);
  expect(inForce).toBe('auto_approve');
  await turns.end('c');
  await turns.end('a');
  // This turn is already gone, so nothing is applied.
  expect(await turns.end('a')).toBe(false);
  expect(inForce).toBe('full_access');
});

test('ignores a turn whose profile could not be written', async () => {
  const turns = new TurnPermissions(async (profile) => {
    if (profile === 'default') throw new Error('busy');
    return true;
  });
  await expect(turns.begin('a', 'default')).rejects.toThrow('busy');
  // Were the failed turn still registered, "default" would remain the strictest and this call
  // would throw as well.
  expect(await turns.begin('b', 'full_access')).toBe(true);
});
