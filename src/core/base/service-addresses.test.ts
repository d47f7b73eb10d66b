/*
 * Starts a local cloud once for the whole file and takes its service addresses as the valid
 * configuration, which the test then breaks in different ways.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Cloud, startCloud } from '../../../dev/cloud/cloud.ts';
import { readServiceAddresses } from './service-addresses.ts';

let dir: string;
let cloud: Cloud;
beforeAll(async () => {
  dir = await mkdtemp(join(tmpdir(), 'services-'));
  cloud = await startCloud({ dir });
});
afterAll(async () => {
  // The cloud was started on this folder, so it is closed before the folder is deleted.
  await cloud.close();
  await rm(dir, { recursive: true });
});

test('an entry that is missing or wrong is named', async () => {
  const { zones, ...client } = cloud.services;
  const read = async (content: object) => {
    // Replaces the whole file, so the cases don't build on each other.
    await writeFile(join(dir, 'services.json'), `\uFEFF${JSON.stringify(content)}`);
    return readServiceAddresses(dir);
  };
  expect(await read({ zones, ...client })).toEqual({ zones, ...client });
  await expect(read({ zones: { prod: zones.prod }, ...client })).rejects.toThrow('"zones.green"');
  // `JSON.stringify` leaves out a key whose value is undefined, so the file has no `billing` entry
  // at all.
  const withoutBilling = { ...zones, prod: { ...zones.prod, billing: undefined } };
  await expect(read({ zones: withoutBilling, ...client })).rejects.toThrow('"zones.prod.billing"');
  const wrong = { ...zones, blue: { ...zones.blue, modelApi: 'localhost:8000/v1' } };
  await expect(read({ zones: wrong, ...client })).rejects.toThrow('"zones.blue.modelApi"');
});
