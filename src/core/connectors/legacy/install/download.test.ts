/*
 * Checks two ways in which a download must fail: a redirect that leaves HTTPS, and a body that
 * stops arriving. Both look at the error text, so that a failure for another reason does not pass.
 */
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { directRoutes, mergeSystemCAIntoDefaultTrust } from '#core/base';
import { sharedCloud } from '../../../../../dev/cloud/testing/shared-cloud.ts';
import { publishFile } from '../../../../../dev/vendor-tools/publish.ts';
import { createTestService } from '../testing/service.ts';
import { downloadFileWithRedirects } from './download.ts';

const cloud = sharedCloud();
const target = () => join(createTestService().dir, 'file');

test('a redirect from HTTPS to HTTP is refused', async () => {
  // Without the cloud's own certificate authority in the default trust, the HTTPS request would
  // fail before any redirect arrives.
  await mergeSystemCAIntoDefaultTrust({ systemCertificates: async () => [readFileSync(cloud().caFile, 'utf8')] });
  const url = `${publishFile(cloud(), 'a', 'content').url.replace('http:', 'https:')}?fault=to-http`;
  const download = downloadFileWithRedirects(url, target(), directRoutes);
  await expect(download).rejects.toThrow('非 HTTPS');
});

test('a server that stops in the middle of the body times out', async () => {
  // The response is written to but not ended, so the client gets four bytes and then waits.
  const server = createServer((_request, response) => response.write('part')).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  // The system chooses the port, so it can be read only once the server listens.
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const download = downloadFileWithRedirects(`http://127.0.0.1:${port}`, target(), directRoutes, { idleMs: 200 });
  await expect(download).rejects.toThrow('下载超时');
});
