/*
 * Builds a signed connector archive on each request, from the sample that the path names and the
 * release that the control sets. The control can also make a pack faulty, to test how an installer
 * reacts.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { packConnector } from '../../connectors/pack.ts';
import { SAMPLE_CONNECTORS } from '../../connectors/samples.ts';
import { createSigningKey, type SigningKey } from '../../connectors/signing-key.ts';
import { requestUrl, sendJson } from '../http.ts';
import type { ConnectorControl } from './control.ts';

export const CONNECTOR_PACKS_PATH = '/connector-packs/';

/** Serves "ID.zip" and "ID-N.zip", both in the release that the control names. */
export function serveConnectorPack(
  key: SigningKey,
  control: ConnectorControl,
  request: IncomingMessage,
  response: ServerResponse,
): void {
  const { pathname } = requestUrl(request);
  // The number in the name is dropped for the lookup: "text-tools-3.zip" finds "text-tools", but
  // does not choose the release.
  const source = Object.values(SAMPLE_CONNECTORS)
    .flat()
    .find(({ id }) => pathname.replace(/-\d+(?=\.zip$)/, '') === `${CONNECTOR_PACKS_PATH}${id}.zip`);
  if (!source) return sendJson(response, 404, { code: 'NOT_FOUND' });
  const fault = control.packFaults[source.id];
  const releaseSequence = control.versions[source.id] ?? 1;
  const files = {
    ...source.files,
    'NOTICE.txt': 'sample',
    ...(fault === 'escape' && { '../../escaped.txt': 'outside' }),
  };
  // Release 3 has version "1.2.0".
  const zip = packConnector(
    { ...source, files, version: `1.${releaseSequence - 1}.0` },
    fault === 'foreign-key' ? createSigningKey() : key,
    {
      releaseSequence,
      tampered: fault === 'changed' ? { 'NOTICE.txt': 'simple' } : undefined,
    },
  );
  response.writeHead(200, { 'Content-Type': 'application/zip', 'Content-Length': zip.length }).end(zip);
}
