import type { ZarnApi } from '#shared/bridge/contract';
import { reviveZarnIpcError } from './errors.ts';

type Member = (...args: unknown[]) => unknown;

/** The same operations; their failures have the code and the message that the core gave them. */
export function createBridgeClient(api: ZarnApi): ZarnApi {
  const areas = Object.entries(api).map(([area, members]) => {
    const wrapped = Object.entries(members as Record<string, Member>).map(([name, member]) => [name, revived(member)]);
    return [area, Object.fromEntries(wrapped)];
  });
  return Object.fromEntries(areas) as ZarnApi;
}

/** Subscriptions answer at once and can't fail. */
function revived(member: Member): Member {
  return (...args) => {
    const answer = member(...args);
    if (!(answer instanceof Promise)) return answer;
    return answer.catch((error: unknown) => {
      throw reviveZarnIpcError(error);
    });
  };
}
