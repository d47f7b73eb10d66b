import * as z from 'zod/mini';
import type { AppProxyMode } from '#shared/network/network';
import { checkedByHandler, defineArguments, optionalText, text } from './define.ts';

export const network = defineArguments('network', () => ({
  setAppProxyConfig: [
    z.object({
      mode: checkedByHandler<AppProxyMode>(),
      manual: z.optional(
        z.object({ address: text, username: optionalText, password: optionalText, noProxy: optionalText }),
      ),
    }),
  ],
  testAppProxy: [text],
}));
