import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { DEV_SITES_DOMAIN } from '#shared/connectors/dev-sites';
import { FACES, GITHUB_TOKEN_PREFIX, VENDOR_SITE } from '../../vendor-tools/tool-files.ts';
import type { Backend } from '../backend.ts';
import { consentForm } from '../connectors/consent.ts';
import { type CloudModule, readForm, requestUrl, sendHtml, sendJson } from '../http.ts';
import { defineService, type ServiceDeps } from '../service.ts';
import { errorPage, standInPage } from '../sign-in-page.ts';
import { sitePath } from '../sites.ts';
import { DOWNLOADS_PATH, NPM_PATH, serveDownload, serveNpm } from './downloads.ts';

/** Has the device flow's endpoints under GitHub's own paths. */
export const GITHUB_SITE = `https://github.${DEV_SITES_DOMAIN}`;
const DEVICE_GRANT = 'urn:ietf:params:oauth:grant-type:device_code';

/** The services behind the built-in connectors: downloads, an npm registry, consent pages and GitHub's device flow. */
export const vendorService = defineService({
  create: createVendorService,
});

function createVendorService({ vendors }: ServiceDeps & Backend): CloudModule {
  const deviceCodes = new Set<string | null>();

  async function serveConsent(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const face = FACES.find((candidate) => candidate === requestUrl(request).searchParams.get('tool'));
    if (!face) return sendHtml(response, errorPage('未知的工具'), 400);
    if (request.method !== 'POST') return sendHtml(response, consentForm('示例服务'));
    vendors.tool(face).update({ decision: (await readForm(request)).get('choice') ?? 'deny' });
    sendHtml(response, standInPage('<h1>已完成</h1><p>可以回到 PelvoDevu 了。</p>', '示例服务'));
  }

  function issueDeviceCode(): Record<string, string | number> {
    const code = randomUUID();
    deviceCodes.add(code);
    vendors.tool('github').update({ decision: undefined });
    const page = `${VENDOR_SITE}/authorize?tool=github`;
    return {
      device_code: code,
      user_code: 'ABCD-1234',
      verification_uri: page,
      interval: 1,
      expires_in: 900,
    };
  }

  function poll(form: URLSearchParams): Record<string, string> {
    if (form.get('grant_type') !== DEVICE_GRANT) return { error: 'unsupported_grant_type' };
    if (!deviceCodes.has(form.get('device_code'))) return { error: 'incorrect_device_code' };
    const { decision, consent = decision } = vendors.tool('github').state;
    if (!consent) return { error: 'authorization_pending' };
    deviceCodes.delete(form.get('device_code'));
    return consent === 'allow'
      ? { access_token: GITHUB_TOKEN_PREFIX + randomUUID(), token_type: 'bearer' }
      : { error: 'access_denied' };
  }

  return {
    async handle(request, response) {
      const { pathname } = requestUrl(request);
      const githubPath = sitePath(request, GITHUB_SITE);
      if (pathname.startsWith(DOWNLOADS_PATH)) {
        serveDownload(vendors, request, response);
      } else if (pathname.startsWith(NPM_PATH)) {
        serveNpm(vendors, request, response);
      } else if (sitePath(request, VENDOR_SITE) === '/authorize') {
        await serveConsent(request, response);
      } else if (githubPath === '/login/device/code' || githubPath === '/login/oauth/access_token') {
        const reply = githubPath === '/login/device/code' ? issueDeviceCode() : poll(await readForm(request));
        // GitHub replies with a form unless it is asked for JSON.
        if (request.headers.accept?.includes('application/json')) sendJson(response, 200, reply);
        else response.end(new URLSearchParams(reply as Record<string, string>).toString());
      } else {
        return false;
      }
      return true;
    },
  };
}
