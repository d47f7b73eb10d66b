import * as z from 'zod/mini';
import { defineArguments, flag, optionalText, text } from './define.ts';

export const columnQuery = () => z.object({ pageId: text, columnId: text, start: z.number(), limit: z.number() });

export const skills = defineArguments('skills', () => ({
  getDetail: [text],
  install: [text],
  installMarketSkill: [
    z.object({ slug: text, name: text, packUrl: text, signature: optionalText, signaturePubKey: optionalText }),
  ],
  pickLocal: [z.enum(['folder', 'zip'])],
  installLocal: [text],
  uninstall: [text],
  setEnabled: [text, flag],
  queryMarketPage: [z.optional(z.array(z.record(text, z.unknown())))],
  queryMarketColumn: [columnQuery()],
  setAutoUpdate: [flag],
  retryDependencies: [text],
}));
