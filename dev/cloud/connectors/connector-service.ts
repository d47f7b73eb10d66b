/*
 * Routes the HTTP requests of the sample connectors to their handlers. Pack downloads are
 * recognised by path alone, while the other branches depend on what sitePath yields for each
 * sample site. Two MCP endpoints share the code in serveMcp but differ in tools and token check:
 * one compares with a fixed token, the other asks the OAuth server that also answers the login
 * site. Tests steer all of it through the shared connectors control.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { SITES, UNITS_TOKEN } from '../../connectors/samples.ts';
import type { Backend } from '../backend.ts';
import { type CloudModule, requestUrl, sendHtml, sendJson } from '../http.ts';
import { defineService, type ServiceDeps } from '../service.ts';
import { standInPage } from '../sign-in-page.ts';
import { sitePath } from '../sites.ts';
import { Stored } from '../stored.ts';
import { serveConsent } from './consent.ts';
import { type ConnectorControl, initialConnectorControl } from './control.ts';
import { type McpSite, serveMcp } from './mcp-server.ts';
import { noteTools, UNIT_TOOLS } from './mcp-tools.ts';
import { NOTES_RESOURCE, OAuthServer } from './oauth-server.ts';
import { CONNECTOR_PACKS_PATH, serveConnectorPack } from './packs.ts';

/**
 * The 401 challenge of the notes endpoint points here, and the document served here names the
 * login site, so a client can find out where to sign in.
 */
const RESOURCE_DOCUMENT = '/.well-known/oauth-protected-resource/mcp';

/** The packs of the sample connectors, and the services that they connect to. */
export const connectorService = defineService({
  control: () => ({ connectors: initialConnectorControl() }),
  create: createConnectorService,
});

function createConnectorService({
  control,
  dir,
  connectorKey,
}: ServiceDeps<{ connectors: ConnectorControl }> & Backend): CloudModule {
  // The control goes in as a function, so a replaced control.connectors.oauth object takes effect
  // on the next call.
  const oauth = new OAuthServer(dir, () => control.connectors.oauth);
  const units: McpSite = { tools: UNIT_TOOLS, accepts: (token) => token === UNITS_TOKEN, challenge: 'Bearer' };
  const notes: McpSite = {
    tools: noteTools(new Stored<string[]>(join(dir, 'notes.json'), [])),
    // Notes tokens are looked up in the OAuth server on each request, so expiry and a raised
    // generation apply at once.
    accepts: (token) => oauth.accepts(token),
    challenge: `Bearer resource_metadata="${SITES.notes}${RESOURCE_DOCUMENT}"`,
  };

  return {
    async handle(request, response) {
      const { mcp } = control.connectors;
      const [unitsPath, notesPath, loginPath] = [SITES.units, SITES.notes, SITES.login].map((site) =>
        sitePath(request, site),
      );
      if (requestUrl(request).pathname.startsWith(CONNECTOR_PACKS_PATH)) {
        serveConnectorPack(connectorKey, control.connectors, request, response);
      } else if (unitsPath === '/mcp') {
        await serveMcp(units, mcp, request, response);
      } else if (unitsPath === '/token') {
        sendHtml(response, standInPage(`<h1>访问令牌</h1><p><code>${UNITS_TOKEN}</code></p>`, '单位换算'));
      } else if (notesPath === '/mcp') {
        await serveMcp(notes, mcp, request, response);
      } else if (notesPath === RESOURCE_DOCUMENT) {
        sendJson(response, 200, { resource: NOTES_RESOURCE, authorization_servers: [SITES.login] });
      } else if (loginPath) {
        await oauth.handle(loginPath, request, response);
      } else if (sitePath(request, SITES.todo) === '/authorize') {
        const { consent: mode } = control.connectors.oauth;
        // This code is random and not recorded, unlike the login site's codes, which OAuthServer
        // keeps for its token endpoint.
        const consent = { service: '随手清单', mode, offersPartial: true, issueCode: randomUUID };
        await serveConsent(consent, request, response);
      } else {
        // False means that no branch matched and the response is untouched.
        return false;
      }
      return true;
    },
  };
}
