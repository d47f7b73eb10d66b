/*
 * Turns PlantUML source into SVG by sending it, compressed, within the URL of a GET-style path on
 * the configured server. A missing server, a failed request and an error response each become a
 * `reason` instead of an exception.
 */
import { deflateRawSync } from 'node:zlib';
import { type Feature, type NetworkRoutes, type ZoneAddresses, httpRequest } from '#core/base';
import type { PlantUmlResult } from '#shared/bridge/diagrams';

const TIMEOUT_MS = 20_000;
const BASE64 = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/';
const PLANTUML_ALPHABET = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-_';

interface DiagramsDeps {
  routes: NetworkRoutes;
  addresses(): Pick<ZoneAddresses, 'plantUml'>;
}

/** Requests diagrams from the PlantUML server, because the page can't connect to other hosts. */
export function createDiagrams({ routes, addresses }: DiagramsDeps) {
  // Shared by all requests, so one `dispose` aborts whatever is still under way.
  const quit = new AbortController();

  async function fetchPlantUmlSvg(source: string): Promise<PlantUmlResult> {
    const base = addresses().plantUml;
    if (!base) return { ok: false, reason: 'no-server' };
    const url = plantUmlUrl(base, source);
    const response = await routes
      .requestWithProxyFallback(url, (agent) => httpRequest(url, { agent, timeoutMs: TIMEOUT_MS, signal: quit.signal }))
      .catch(() => undefined);
    if (!response) return { ok: false, reason: 'network' };
    // Only markup counts as an error: a correct diagram may well have the label "syntax error".
    const isError =
      response.status < 200 || response.status > 299 || /<\s*error|<[^<>]*\sid=["']error["']/i.test(response.text);
    return isError ? { ok: false, reason: 'error' } : { ok: true, svg: response.text };
  }

  return { handlers: { diagrams: { fetchPlantUmlSvg } }, dispose: () => quit.abort() } satisfies Feature;
}

function plantUmlUrl(base: string, source: string): string {
  // PlantUML expects raw deflate data in its own alphabet, which has the same 6-bit values as
  // Base64 but other characters: `A` (0) becomes `0` and `/` (63) becomes `_`. The padding `=`
  // isn't in `BASE64`, so its index is -1 and it falls back to `0`.
  const encoded = deflateRawSync(source)
    .toString('base64')
    .replace(/./g, (character) => PLANTUML_ALPHABET[BASE64.indexOf(character)] ?? '0');
  return `${base.replace(/\/+$/, '')}/svg/${encoded}`;
}
