import type { ZarnApi } from '#shared/bridge/contract';
import { ZarnError } from '#shared/lib/errors';
import { reviveZarnIpcError } from './errors.ts';

type Member = (...args: unknown[]) => unknown;

/** The areas whose results don't belong to the signed-in user. */
const SHARED_AREAS: ReadonlySet<string> = new Set([
  'app',
  'auth',
  'embedded',
  'log',
  'network',
  'setup',
  'tracking',
  'window',
] satisfies (keyof ZarnApi)[]);

/** Lets the pending calls of a user end with that user. */
export class UserCalls {
  readonly #pending = new Set<(error: Error) => void>();

  follow<T>(call: Promise<T>): Promise<T> {
    return new Promise<T>((resolve, reject) => {
      this.#pending.add(reject);
      call.then(resolve, reject).finally(() => this.#pending.delete(reject));
    });
  }

  /** Rejects them all. What still arrives is dropped, so that no late result reaches the next user. */
  end(): void {
    const error = new ZarnError('账号已退出，操作已取消', 'USER_CHANGED');
    for (const reject of this.#pending) reject(error);
    this.#pending.clear();
  }
}

/** Wraps the API so that failed calls reject with the core's error code and message. */
export function createBridgeClient(api: ZarnApi, userCalls = new UserCalls()): ZarnApi {
  const areas = Object.entries(api).map(([area, members]) => {
    const follow = <T>(call: Promise<T>) => (SHARED_AREAS.has(area) ? call : userCalls.follow(call));
    const wrapped = Object.entries(members as Record<string, Member>).map(([name, member]) => [
      name,
      withRevivedErrors(member, follow),
    ]);
    return [area, Object.fromEntries(wrapped)];
  });
  return Object.fromEntries(areas) as ZarnApi;
}

/** Subscriptions return synchronously and need no error handling. */
function withRevivedErrors(member: Member, follow: <T>(call: Promise<T>) => Promise<T>): Member {
  return (...args) => {
    const result = member(...args);
    if (!(result instanceof Promise)) return result;
    return follow(result).catch((error: unknown) => {
      throw reviveZarnIpcError(error);
    });
  };
}
