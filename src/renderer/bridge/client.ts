import type { ZarnApi } from '#shared/bridge/contract';
import { reviveZarnIpcError } from './errors.ts';

type Member = (...args: unknown[]) => unknown;

/** Wraps the API so that failed calls reject with the core's error code and message. */
export function createBridgeClient(api: ZarnApi): ZarnApi {
  const areas = Object.entries(api).map(([area, members]) => {
    const wrapped = Object.entries(members as Record<string, Member>).map(([name, member]) => [
      name,
      withRevivedErrors(member),
    ]);
    return [area, Object.fromEntries(wrapped)];
  });
  return Object.fromEntries(areas) as ZarnApi;
}

/** Subscriptions return synchronously and need no error handling. */
function withRevivedErrors(member: Member): Member {
  return (...args) => {
    const result = member(...args);
    if (!(result instanceof Promise)) return result;
    return result.catch((error: unknown) => {
      throw reviveZarnIpcError(error);
    });
  };
}
