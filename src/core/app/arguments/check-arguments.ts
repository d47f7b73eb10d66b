import type { BridgeHandlers } from '#shared/bridge/contract';
import { ZarnError } from '#shared/lib/errors';
import * as areas from './areas.ts';
import type { AreaSchemas, ArgumentTable } from './define.ts';

export const ARGUMENTS: ArgumentTable = areas;

type HandlerTable = Record<string, Record<string, (...args: unknown[]) => unknown>>;

/**
 * Wraps the handlers so that a call with a wrong argument throws before it changes anything. A handler receives the
 * arguments as they were sent, including fields that no schema lists.
 */
export function checkArguments(handlers: BridgeHandlers, log: { warn(message: string): void }): BridgeHandlers {
  const checked: HandlerTable = { ...(handlers as unknown as HandlerTable) };
  for (const { area, create } of Object.values(ARGUMENTS)) {
    let schemas: AreaSchemas | undefined;
    const operations = Object.entries(checked[area] ?? {}).map(([name, handler]) => [
      name,
      (...args: unknown[]) => {
        schemas ??= create();
        schemas[name]?.forEach((schema, index) => {
          const issue = schema.safeParse(args[index]).error?.issues[0];
          if (!issue) return;
          // The value stays out of the log, since it may be a secret.
          log.warn(`[bridge] ${area}.${name} 参数无效: ${[index, ...issue.path].join('.')} ${issue.code}`);
          throw new ZarnError('参数无效', 'INVALID_ARGUMENT');
        });
        return handler(...args);
      },
    ]);
    checked[area] = Object.fromEntries(operations);
  }
  return checked as unknown as BridgeHandlers;
}
