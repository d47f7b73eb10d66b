/*
 * Writes variants of a valid configuration to `services.json` and checks what
 * `readServiceAddresses` returns or which entry its error names.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sharedCloud } from '../../../dev/cloud/testing/shared-cloud.ts';
import { readServiceAddresses } from './read-service-addresses.ts';

const cloud = sharedCloud();

test('an entry that is missing or wrong is named', async () => {
  const { dir, services } = cloud();
  const { zones, ...client } = services;
  const read = async (content: object) => {
    await writeFile(join(dir, 'services.json'), `\uFEFF${JSON.stringify(content)}`);
    return readServiceAddresses(dir);
  };
  expect(await read({ zones, ...client })).toEqual({ zones, ...client });
  const withoutPhone = { ...zones, prod: { ...zones.prod, phoneRelay: '' } };
  // An empty optional address passes validation and reads as undefined, like one that is left out.
  expect((await read({ zones: withoutPhone, ...client })).zones.prod.phoneRelay).toBeUndefined();
  const { phoneRelay: _, ...prod } = zones.prod;
  expect((await read({ zones: { ...zones, prod }, ...client })).zones.prod).toEqual(prod);
  // Both `green` and `blue` are missing, but the error names just the first in schema order.
  await expect(read({ zones: { prod: zones.prod }, ...client })).rejects.toThrow('"zones.green"');
  const withoutBilling = { ...zones, prod: { ...zones.prod, billing: undefined } };
  await expect(read({ zones: withoutBilling, ...client })).rejects.toThrow('"zones.prod.billing"');
  // Parsed as a URL, this has the scheme "localhost", which isn't among http, https, ws and wss.
  const wrong = { ...zones, blue: { ...zones.blue, modelApi: 'localhost:8000/v1' } };
  await expect(read({ zones: wrong, ...client })).rejects.toThrow('"zones.blue.modelApi"');
});
