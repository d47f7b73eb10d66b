/*
 * Serves a small analytics script and collects what it reports. In the page, chainable setters
 * fill the settings; `trackEvent` merges them with the event's details, turning objects into JSON,
 * and the sender posts the result as encoded pairs with `sendBeacon`. The server decodes each
 * posted report into `analyticsReports`, where tests can read it. The report URL isn't built into
 * the script: the page has to pass it to `setOnReportUrl` before the first event.
 */
import { createHash } from 'node:crypto';
import { type CloudModule, readForm, requestUrl } from './http.ts';
import { defineService, type ServiceDeps } from './service.ts';

const SCRIPT_PATH = '/analytics/orvash.js';
const REPORT_PATH = '/analytics/report';

/** Runs in the app's page. `calls` lists the setter calls in order, for tests. */
const SCRIPT = `(() => {
  const settings = {};
  const sender = {
    onReport(data, callback) {
      const pairs = Object.entries(data).flatMap(([key, value]) =>
        [value].flat().map((item) => key + '=' + encodeURIComponent(item ?? '')));
      const isQueued = navigator.sendBeacon(settings.setOnReportUrl, pairs.join('&'));
      callback?.(isQueued);
    },
  };
  const sdk = {
    calls: [],
    getSender: () => sender,
    getFinalSendData({ detail }) {
      const fields = Object.entries(detail).map(([key, value]) =>
        [key, typeof value === 'object' ? JSON.stringify(value) : value]);
      return {
        ...Object.fromEntries(fields),
        idsite: settings.setIdsite,
        uid: settings.setUserId,
        url: location.href,
        title: settings.setTitle,
      };
    },
    trackEvent(event) {
      sdk.getSender().onReport(sdk.getFinalSendData(event), undefined, false);
    },
  };
  const setters = ['setDebugMode', 'setRequestMode', 'setIstUseUrl', 'setSessionTimeoutDuration', 'setIsUseCookie',
    'setIdsite', 'setOnReportUrl', 'setCXX', 'setTitle', 'setUserId'];
  for (const name of setters) {
    sdk[name] = (value) => {
      settings[name] = value;
      sdk.calls.push([name, value]);
      return sdk;
    };
  }
  globalThis._orvashsdk = sdk;
})();
`;

interface AnalyticsControl {
  /** The decoded fields of every report. */
  analyticsReports: Record<string, string>[];
}

/** Stand-in for the analytics service: its script and the server that the script reports to. */
export const analyticsService = defineService({
  control: (): AnalyticsControl => ({ analyticsReports: [] }),
  // The hash is computed from the same string that is served, so it stays right when the script
  // changes.
  addresses: ({ http, https }) => ({
    analytics: {
      script: https + SCRIPT_PATH,
      scriptSha256: createHash('sha256').update(SCRIPT).digest('hex'),
      report: http + REPORT_PATH,
      idsite: 'pelvodevu-dev',
    },
  }),
  create: createAnalytics,
});

function createAnalytics({ control }: ServiceDeps<AnalyticsControl>): CloudModule {
  return {
    async handle(request, response) {
      const { pathname } = requestUrl(request);
      if (pathname === SCRIPT_PATH) {
        response.writeHead(200, { 'Content-Type': 'text/javascript; charset=utf-8' }).end(SCRIPT);
        return true;
      }
      // False means that no response was written, and the request is left to others.
      if (pathname !== REPORT_PATH) return false;
      // Fields become a plain object, so of a name sent several times only the last value stays.
      if (request.method === 'POST') control.analyticsReports.push(Object.fromEntries(await readForm(request)));
      // Other methods get the same empty answer, but nothing is recorded for them. The header lets
      // a page from any origin read the response.
      response.writeHead(204, { 'Access-Control-Allow-Origin': '*' }).end();
      return true;
    },
  };
}
