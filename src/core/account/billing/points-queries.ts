import type { Agent } from 'node:http';
import { maskCredentialInJson } from '#core/base';
import type { OrderRecord, OrderRecordsPage, PrivilegePackage, TamselPremiumInfo } from '#shared/account/billing';
import { REMAINING_POINTS, parseDetailNumber, parseNumber } from '#shared/account/membership';
import { MEMBERSHIP_CONTROL_PAGE_TYPE, PRIVILEGE_DEVICE_TYPE } from '#shared/account/protocol';
import { anyStringOf, defined, type Fields, fieldsOf, isFields, itemsOf, stringOf, textOf } from '#shared/lib/fields';
import { isSuccessCode } from '../account-client.ts';
import { type MarketAuth, buildMarketHeaders } from '../market/market-auth.ts';
import { tryTwice } from '../market/try-twice.ts';
import { postBilling } from './billing-request.ts';

const QUERY_TIMEOUT_MS = 10_000;
const MAX_LOGGED_REPLY = 800;

export interface QueryOptions {
  url: string;
  prdVer?: string;
  agent?: Agent;
  onLog?(line: string): void;
}

export interface SkuInfoResult {
  points: number;
  privilegeList: PrivilegePackage[];
  tamselPremium?: TamselPremiumInfo;
  hasAvailableResource?: boolean;
  occupyResource?: boolean;
}

/** Fetches the account's points packages and premium membership. */
export async function queryAgentSkuInfo(
  auth: MarketAuth,
  options: QueryOptions & { agentId: string },
): Promise<SkuInfoResult> {
  const body = buildSkuInfoRequestBody(auth.deviceId, options.agentId, options.prdVer);
  const result = parseSkuInfoResponse(await postQuery('[billing]', auth, body, options));
  const premium = result.tamselPremium ? ` tamselPremium=${JSON.stringify(result.tamselPremium)}` : '';
  options.onLog?.(`[billing] 解析结果 points=${result.points} privilegeCount=${result.privilegeList.length}${premium}`);
  return result;
}

export interface OrderQuery {
  pageNo?: number;
  pageSize?: number;
  searchType?: string;
  mediaIds?: string[];
}

/** Fetches one page of the points history. */
export async function queryOrderOperate(
  auth: MarketAuth,
  options: QueryOptions & OrderQuery,
): Promise<OrderRecordsPage> {
  const page = parseOrderOperateResponse(
    await postQuery('[billing-order]', auth, buildOrderOperateBody(auth.deviceId, options), options),
  );
  options.onLog?.(`[billing-order] 解析结果 total=${page.total} records=${page.records.length}`);
  return page;
}

/** Returns whether the cloud has enabled the benefit for premium members. */
export async function queryMembershipControl(auth: MarketAuth, options: QueryOptions): Promise<boolean> {
  const body = { pageType: MEMBERSHIP_CONTROL_PAGE_TYPE, clientVersion: options.prdVer ?? '' };
  const isOn = parseMembershipControlResponse(await postQuery('[billing-control]', auth, body, options));
  options.onLog?.(`[billing-control] 解析结果 itemValue=${isOn}`);
  return isOn;
}

async function postQuery(tag: string, auth: MarketAuth, body: object, options: QueryOptions): Promise<Fields> {
  const { url, agent, onLog } = options;
  const headers = buildMarketHeaders(auth);
  onLog?.(`${tag} 请求 url=${url}`);
  onLog?.(`${tag} 请求 headers=${maskCredentialInJson(headers)}`);
  onLog?.(`${tag} 请求 body=${maskCredentialInJson(body)}`);
  const request = {
    url,
    headers,
    payload: JSON.stringify(body),
    agent,
    timeoutMs: QUERY_TIMEOUT_MS,
    service: '积分查询接口',
  };
  const reply = await tryTwice(() => postBilling(request));
  onLog?.(`${tag} 响应 raw=${maskCredentialInJson(reply, Infinity).slice(0, MAX_LOGGED_REPLY)}`);
  return reply;
}

function buildSkuInfoRequestBody(deviceId: string, agentId: string, prdVer = ''): object {
  const version = prdVer.trim();
  return {
    accountType: 'QVX_UID',
    agentId,
    endpoint: {
      device: { brand: 'QUENDRA', deviceId, deviceType: PRIVILEGE_DEVICE_TYPE, ...(version && { prdVer: version }) },
      eduMode: 'NONEDU',
      foregroundPkgName: '',
      isPelvoAPP: false,
      language: 'zh_CN',
      languageMode: 'MANDARIN',
      locale: 'default',
    },
  };
}

export function buildOrderOperateBody(deviceId: string, query: OrderQuery & { prdVer?: string }): object {
  const { pageNo = 1, pageSize = 1000, searchType = '', mediaIds = [], prdVer = '' } = query;
  const type = searchType.trim();
  const media = mediaIds.map((id) => id.trim()).filter(Boolean);
  const id = deviceId.trim();
  const version = prdVer.trim();
  const device = { ...(id && { brand: 'QUENDRA', deviceId: id }), ...(version && { prdVer: version }) };
  return {
    operateType: 'AI_POINT_DETAIL_QUERY',
    operateInfo: { pageNo, pageSize, ...(type && { searchType: type }), ...(media.length > 0 && { mediaIds: media }) },
    ...(Object.keys(device).length > 0 && { endpoint: { device } }),
  };
}

export function parseSkuInfoResponse(reply: Fields): SkuInfoResult {
  const record = { ...reply, ...[reply.data, reply.result].find(isFields) } as Fields;
  const { errorCode, code, errorMessage: text, desc, message } = record;
  failOnBusinessError('errorCode', [errorCode, code], [text, desc, message, '积分查询失败']);

  const packages = record.privilegeList ?? record.privileges;
  const premium = record.tamselPremiumPrivilege;
  const { hasAvailableResource, occupyResource } = record;
  return {
    points: sumPrivilegeDetailPoints(packages),
    privilegeList: itemsOf(packages) as PrivilegePackage[],
    ...(isFields(premium) && { tamselPremium: parseTamselPremiumPrivilege(premium) }),
    ...(typeof hasAvailableResource === 'boolean' && { hasAvailableResource }),
    ...(typeof occupyResource === 'boolean' && { occupyResource }),
  };
}

function parseTamselPremiumPrivilege(premium: Fields): TamselPremiumInfo {
  const { membership, aiPoints, subscription } = premium as Record<string, Fields | undefined>;
  const info: TamselPremiumInfo = {
    hasEverPaidTamselMember: booleanIn(fieldsOf(membership).hasEverPaidTamselMember),
    membershipSkuGroupId: textOf(fieldsOf(membership).skuGroupId),
    membershipName: textOf(fieldsOf(membership).skuGroupName),
    totalPoints: parseNumber(fieldsOf(aiPoints).totalPoints),
    subscriptionSkuGroupName: textOf(fieldsOf(subscription).skuGroupName),
    subscriptionSkuName: textOf(fieldsOf(subscription).skuName),
    subscriptionExpireTime: textOf(fieldsOf(subscription).expireTime),
  };
  return defined(info);
}

export function parseOrderOperateResponse(reply: Fields): OrderRecordsPage {
  const { errorCode, code, errorMessage: text, desc, message } = reply;
  failOnBusinessError('errorCode', [errorCode, code], [text, desc, message, '查询明细失败']);

  const page = [reply.detail, reply.data, reply.result].find(isFields) ?? {};
  const records = itemsOf(page.records).map(parseOrderRecord);
  return {
    records,
    total: parseNumber(page.total) ?? records.length,
    currentPage: parseNumber(page.currentPage) ?? 1,
    pageSize: parseNumber(page.pageSize) ?? records.length,
  };
}

function parseOrderRecord(record: Fields): OrderRecord {
  return defined({
    change: anyStringOf(record.change),
    type: anyStringOf(record.type),
    bizId: stringOf(record.bizId),
    bizTitle: stringOf(record.bizTitle),
    bizDescription: stringOf(record.bizDescription),
    subType: stringOf(record.subType),
    mediaIcon: stringOf(record.mediaIcon),
    createTime: stringOf(record.createTime),
  });
}

export function parseMembershipControlResponse(reply: Fields): boolean {
  const { errorCode, code, errorMessage: text, desc, message } = reply;
  failOnBusinessError('code', [code, errorCode], [desc, message, text, '会员控制页查询失败']);

  const [page] = itemsOf(reply.pages);
  const [column] = itemsOf(page?.columns);
  const [content] = itemsOf(column?.contents);
  return String(content?.itemValue).trim().toLowerCase() === 'true';
}

/** Sums the points of all packages. */
export function sumPrivilegeDetailPoints(packages: unknown): number {
  return itemsOf(packages)
    .flatMap((entry) => {
      const { privilegeDetail: detail, remainingPoints, remainPoint, remainPoints, point } = entry;
      const lines = [detail ?? []].flat();
      if (lines.length === 0) return [remainingPoints, remainPoint, remainPoints, point].map(parseNumber);
      const remaining = lines.map((line) => parseDetailNumber(line, [REMAINING_POINTS]));
      return remaining.some((points) => points !== null) ? remaining : lines.flatMap(numbersInLine);
    })
    .reduce<number>((sum, points) => sum + (points ?? 0), 0);
}

/** With points, only a whole date counts, because "1200.5" is a number. */
const DATE_OR_TIME =
  /\d{4}[-/年]\d{1,2}(?:[-/月]\d{1,2})?|\d{4}\.\d{1,2}\.\d{1,2}|\b20\d{6}(?:\d{6})?\b|\d{1,2}:\d{2}(?::\d{2})?/g;

/** Returns the numbers in a line that doesn't say what they count, without those of a date. */
function numbersInLine(line: unknown): (number | undefined)[] {
  if (typeof line !== 'string') return [parseNumber(line)];
  return (line.replaceAll(DATE_OR_TIME, ' ').match(/\d[\d,]*(?:\.\d+)?/g) ?? []).map(parseNumber);
}

function failOnBusinessError(label: string, codes: unknown[], texts: unknown[]): void {
  const code = String(codes.find((entry) => entry !== undefined && entry !== null && entry !== '') ?? '');
  if (isSuccessCode(code)) return;
  const text = texts.find((entry) => typeof entry === 'string' && entry.trim());
  throw new Error(`${text}（${label}=${code}）`);
}

function booleanIn(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined;
}
