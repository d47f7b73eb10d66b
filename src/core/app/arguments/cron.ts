import * as z from 'zod/mini';
import { defineArguments, optionalFlag, optionalNumber, optionalText, text } from './define.ts';

export const cron = defineArguments('cron', () => {
  const scope = z.enum(['my-pc', 'cloud-pc']);
  const optionalScope = z.optional(scope);
  const source = z.enum(['manual', 'chat']);
  const schedule = z.union([
    z.object({ kind: z.literal('once'), runAt: z.number() }),
    z.object({
      kind: z.literal('interval'),
      everyMs: z.number(),
      weekdays: z.optional(z.array(z.number())),
      windowStart: optionalText,
      windowEnd: optionalText,
    }),
    z.object({ kind: z.literal('cron'), expr: text, timezone: text }),
  ]);
  const task = z.object({
    name: text,
    prompt: text,
    schedule,
    enabled: optionalFlag,
    scope: optionalScope,
    source: z.optional(source),
    devuMode: z.optional(z.enum(['devu', 'code', 'design'])),
  });
  return {
    list: [optionalScope],
    create: [task],
    update: [text, z.partial(task), optionalScope],
    remove: [text, optionalScope],
    annotate: [text, z.object({ scope, source })],
    runNow: [text, optionalScope],
    listRuns: [optionalText, optionalNumber, optionalScope],
    takeNotices: [],
  };
});
