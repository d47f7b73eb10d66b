/*
 * Asks the market which models it offers an account and flattens the grouped answer into catalogue
 * entries. The request is sent by `postOnce` and repeated once if it fails without an HTTP status
 * error, such as on invalid JSON. The body is then reported to `onBody` and mapped, and a list
 * without usable entries is an error.
 */
import type { Agent } from 'node:http';
import { type MarketAuth, buildMarketHeaders, terminalInfo } from '#core/account';
import { HttpStatusError, httpRequest } from '#core/base';
import { delay } from '#shared/lib/async';
import { type Fields, fieldsOf, itemsOf } from '#shared/lib/fields';
import { type ModelCatalogEntry, distinctEntries, parseCatalogEntry } from './catalog-entry.ts';

const TIMEOUT_MS = 15_000;
const RETRY_DELAY_MS = 500;
/**
 * Not anchored, so it also matches inside longer names such as `scoreText` or `moderate`.
 */
const RATE_FIELD = /rate|mult|倍|double|ratio|factor|score|price|coefficient/i;

export interface ModelQuery {
  /** URL of the market's model query. */
  url: string;
  agentId: string;
  auth: MarketAuth;
  agent?: Agent;
  /** Called with the response body before it is mapped. */
  onBody?(body: unknown): void;
}

/** Returns the models that the cloud offers the account. Throws if there are none. An HTTP error is not retried. */
export async function queryRemoteModelCatalog(query: ModelQuery): Promise<ModelCatalogEntry[]> {
  const body = await postOnce(query).catch(async (error: unknown) => {
    // The server has answered, so asking again at once is pointless. A second failure of the other
    // kinds goes to the caller.
    if (error instanceof HttpStatusError) throw error;
    await delay(RETRY_DELAY_MS);
    return postOnce(query);
  });
  // Comes before the check for models, so that an answer without usable entries is reported too.
  query.onBody?.(body);
  const models = mapModelList(body);
  if (!models[0]) throw new Error('模型查询响应为空（modelList 无有效条目）');
  return models;
}

async function postOnce({ url, agentId, auth, agent }: ModelQuery): Promise<unknown> {
  const body = JSON.stringify({
    type: 'TAMSEL_ZARN_USER_MODEL_QUERY',
    terminalInfo: terminalInfo(agentId),
    pagination: { limit: 500, start: '0' },
  });
  const headers = { 'content-type': 'application/json', ...buildMarketHeaders(auth) };
  const limit = { timeoutMs: TIMEOUT_MS, timeoutText: '模型查询接口请求超时' };
  const { status, text } = await httpRequest(url, { method: 'POST', headers, body, agent, ...limit });
  if (status < 200 || status > 299) {
    // The status travels with the error, so a caller can tell a refused credential from other
    // failures. The body is cut to keep the message short.
    throw new HttpStatusError(`模型查询接口错误（HTTP ${status}）: ${text.slice(0, 200)}`, status);
  }
  try {
    // An empty body becomes an empty object. It then fails as a list without models, which isn't
    // retried, and not as invalid JSON, which is.
    return JSON.parse(text.trim() || '{}');
  } catch (error) {
    throw new Error('模型查询接口返回了非法 JSON', { cause: error });
  }
}

/**
 * Order follows the answer. The upgrade hint belongs to a group and is copied to each of its
 * models.
 */
export function mapModelList(body: unknown): ModelCatalogEntry[] {
  const groups = itemsOf(fieldsOf(body).contents);
  return distinctEntries(
    groups.flatMap(({ modelList, packageUpgrade }) =>
      itemsOf(modelList).map((model) =>
        parseCatalogEntry({
          name: model.modelName,
          value: model.modelValue,
          description: model.modelDescription,
          rate: readModelRate(model),
          gray: model.gray,
          disabledReason: fieldsOf(packageUpgrade).description,
          input: model.input,
        }),
      ),
    ),
  );
}

/** Matches by pattern because the field has been renamed several times. */
function readModelRate(model: Fields): string | undefined {
  // The first matching field with a usable value wins, in the order of the answer. Blank strings
  // are skipped: `scoreText: ''`, `moderate: 2`, `price: '3x'` gives '2'.
  for (const [name, value] of Object.entries(model)) {
    if (!RATE_FIELD.test(name)) continue;
    if (typeof value === 'string' && value.trim()) return value.trim();
    if (Number.isFinite(value)) return String(value);
  }
  return undefined;
}
