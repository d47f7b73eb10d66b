/*
 * Finds the address of the update feed by posting the app's version to the market. The body is
 * built once, each attempt sends it and parses the answer, and the address is then taken from the
 * nested reply. A successful reply without a usable address gets its own error class, because the
 * update service treats that case as up to date even in a manual check.
 */
import type { Agent } from 'node:http';
import { buildMarketHeaders, type MarketAuth, tryTwice } from '#core/account';
import { HttpStatusError, httpRequest } from '#core/base';
import { type Fields, firstText, isFields, itemsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { UPDATE_PAGE_TYPE } from '#shared/skills/gallery';

export interface LocatorQuery {
  /** URL of the market's page query. */
  url: string;
  auth: MarketAuth;
  version: string;
  agent?: Agent;
  log(line: string): void;
}

/** The query succeeded but returned no feed URL, so there is no update. */
export class NoUpdateFeedError extends Error {}

/**
 * Applies to each POST separately, not to both attempts together.
 */
const TIMEOUT_MS = 15_000;

/** Queries the market for the URL of this version's update feed. */
export async function queryUpdateFeedLocatorUrl(query: LocatorQuery): Promise<string> {
  const version = query.version.trim();
  if (!version) throw new Error('更新清单地址查询缺少 prdVer');
  const { url, log } = query;
  const body = JSON.stringify(buildUpdatePagesQueryBody(version));
  log(`[update] pages/query url=${url}`);
  log(`[update] pages/query prdVer=${version}`);
  log(`[update] pages/query body=${body}`);

  // Parsing happens inside the attempt, so malformed JSON is retried. A missing address is
  // detected afterwards and is not.
  const reply = await tryTwice(() => postOnce(query, body));
  const address = extractUpdateFeedUrlFromPagesQuery(reply);
  if (!address) {
    const text = '更新清单地址查询未返回有效 itemValue';
    throw hasSucceeded(reply) ? new NoUpdateFeedError(text) : new Error(text);
  }
  log(`[update] pages/query itemValue=${address}`);
  return address;
}

async function postOnce({ url, auth, agent, log }: LocatorQuery, body: string): Promise<unknown> {
  // The length counts bytes, as non-ASCII characters take more than one. It comes after the market
  // headers so that they can't override it.
  const headers = {
    'Content-Type': 'application/json',
    ...buildMarketHeaders(auth),
    'Content-Length': String(Buffer.byteLength(body)),
  };
  const limit = { timeoutMs: TIMEOUT_MS, timeoutText: '更新清单地址查询超时' };
  const { status, text } = await httpRequest(url, { method: 'POST', headers, body, agent, ...limit });
  if (status < 200 || status > 299) {
    throw new HttpStatusError(`更新清单地址查询错误（HTTP ${status}）: ${text.slice(0, 200)}`, status);
  }
  log(`[update] pages/query http=${status} len=${text.length} raw=${text.slice(0, 800) || '(empty)'}`);
  // An empty body becomes `{}`, which has no `code` and so ends as a plain Error, not as
  // NoUpdateFeedError.
  const parsed = parseJson(text.trim() || '{}');
  if (parsed === undefined) throw new Error(`更新清单地址查询返回了非法 JSON（HTTP ${status}, len=${text.length}）`);
  return parsed;
}

function buildUpdatePagesQueryBody(version: string) {
  return {
    testFlag: 0,
    pageId: '',
    pageType: UPDATE_PAGE_TYPE,
    clientVersion: version,
    terminalInfo: {
      deviceType: 'PC',
      phoneType: 'WIN',
      language: 'zh_CN',
      sysVer: 'Windows',
      osvlApiVersion: 4,
      locale: 'zh-CN',
      deltaPlatformVer: 0,
      grantMark: '',
      manufacturer: '',
      prdVer: version,
      countryCode: 'CN',
      location: '',
      net: 'wifi',
      brand: '',
    },
  };
}

function extractUpdateFeedUrlFromPagesQuery(reply: unknown): string | undefined {
  if (!hasSucceeded(reply)) return undefined;
  const [page] = itemsOf(reply.pages);
  const [column] = itemsOf(page?.columns);
  const [content] = itemsOf(column?.contents);
  const address = firstText(content?.itemValue)?.trim();
  return address && /^https?:\/\/./i.test(address) ? address : undefined;
}

/**
 * Accepts both `0` and `'0'` as the success code.
 */
function hasSucceeded(reply: unknown): reply is Fields {
  return isFields(reply) && String(reply.code) === '0';
}
