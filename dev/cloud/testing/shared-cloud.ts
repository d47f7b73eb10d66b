/*
 * Starts a cloud in a fresh temporary folder before the tests, and closes it and deletes the
 * folder after them.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll } from 'vitest';
import { type Cloud, startCloud } from '../cloud.ts';

/** Runs one cloud for all tests of the file. */
export function sharedCloud(): () => Cloud {
  let cloud: Cloud;
  beforeAll(async () => {
    cloud = await startCloud({ dir: await mkdtemp(join(tmpdir(), 'cloud-')) });
  });
  afterAll(async () => {
    await cloud.close();
    await rm(cloud.dir, { recursive: true, force: true });
  });
  // A getter, because the cloud doesn't exist yet when a test file calls sharedCloud() at its top
  // level.
  return () => cloud;
}
