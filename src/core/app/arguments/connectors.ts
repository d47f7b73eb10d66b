import * as z from 'zod/mini';
import { checkedByHandler, defineArguments, optionalText, text } from './define.ts';

export const connectors = defineArguments('connectors', () => ({
  install: [text, z.optional(z.object({ cltZipPath: optionalText }))],
  checkUpdate: [text],
  rollback: [text],
  login: [text, optionalText],
  unbind: [text],
  setEnabled: [text, checkedByHandler<boolean>()],
  cancel: [text],
}));
