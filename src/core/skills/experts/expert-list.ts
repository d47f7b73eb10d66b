import { HttpStatusError, type NetworkRoutes, httpRequest } from '#core/base';
import { mapExpertRow } from '#core/frameworks';
import { type Fields, fieldsOf, itemsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import type { ExpertRecord } from '#shared/skills/experts';

/** An installed package wins over its catalog entry, which only fills the gaps. */
export function mergeExperts(installed: Fields[], summaries: Fields[]): ExpertRecord[] {
  const offered = summaries.map((row) => mapExpertRow({ ...row, source: 'repo' })).filter(({ id }) => id);
  const experts = new Map(offered.map((expert) => [expert.id, expert]));
  for (const local of installed.map(mapExpertRow)) {
    const { categoryId = local.categoryId, avatar } = experts.get(local.id) ?? {};
    experts.set(local.id, {
      ...(categoryId && { categoryId }),
      ...(avatar && !local.avatarPath && { avatar }),
      ...local,
    });
  }
  return [...experts.values()];
}

/** Lists the experts of a repository that the user chose in place of the built-in one. */
export async function queryExternalRepo(url: string, routes: NetworkRoutes): Promise<Fields[]> {
  const { status, text } = await routes.requestWithProxyFallback(url, (agent) =>
    httpRequest(`${url}/experts`, { agent, timeoutText: '专家仓库请求超时' }),
  );
  const { experts } = fieldsOf(parseJson(text));
  if (status !== 200 || !Array.isArray(experts)) throw new HttpStatusError('专家仓库不可用，请稍后重试', status);
  return itemsOf(experts);
}
