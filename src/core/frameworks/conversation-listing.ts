import { type Log, formatError } from '#core/base';
import type { Conversation, ConversationListing, Environment } from '#shared/chat/chat';
import type { AgentFramework, ListOptions } from './contract.ts';

/** Merges the lists of the frameworks. One that fails is left out of `readEnvironments`, so it doesn't look empty. */
export async function readConversationListing(
  { local, cloud }: { local: AgentFramework; cloud?: AgentFramework },
  log: Pick<Log, 'warn'>,
  options: ListOptions = {},
): Promise<ConversationListing> {
  const failures: unknown[] = [];
  const read = async (framework: AgentFramework | undefined, group: Environment) => {
    try {
      const rows = await framework?.chat.listConversations(options);
      return rows?.map((row): Conversation => ({ ...row, group: row.group ?? group }));
    } catch (error) {
      if (options.isCancelled?.()) throw error;
      log.warn(`${group}会话列表读取失败: ${formatError(error)}`);
      failures.push(error);
      return undefined;
    }
  };
  const [localRows, cloudRows] = await Promise.all([read(local, '本地'), read(cloud, '云端')]);
  if (!localRows && !cloudRows) throw failures[0];

  // Rows with the same external key are the same topic. The cloud's last row for it wins.
  const owners = new Map(cloudRows?.flatMap((row) => (row.externalKey ? [[row.externalKey, row] as const] : [])));
  const cloudIds = new Set(cloudRows?.map(({ id }) => id));
  const conversations = [...(localRows ?? []).filter(({ id }) => !cloudIds.has(id)), ...(cloudRows ?? [])]
    .filter((row) => (owners.get(row.externalKey ?? '') ?? row) === row)
    .sort((a, b) => b.updatedAt - a.updatedAt);
  const readEnvironments: Environment[] = [];
  if (localRows && !options.localIds) readEnvironments.push('本地');
  if (cloudRows) readEnvironments.push('云端');
  return { conversations, readEnvironments };
}
