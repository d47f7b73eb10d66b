import * as z from 'zod/mini';
import { defineArguments, flag, optionalText, text, texts } from './define.ts';

export const rezuvevoviz = defineArguments('rezuvevoviz', () => ({
  setModelConfig: [
    z.object({
      apiBase: text,
      modelName: text,
      provider: optionalText,
      customHeaders: text,
      apiKey: optionalText,
      former: z.optional(z.object({ models: texts, defaultModel: text })),
      forgetsOwn: z.optional(flag),
    }),
  ],
  setSandboxSecurityConfig: [
    z.object({
      enabled: flag,
      filesystem: z.object({ allowRead: texts, allowWrite: texts, denyRead: texts, denyWrite: texts }),
      network: z.object({ disableAll: flag, egress: z.object({ allowedDomains: texts, blockedDomains: texts }) }),
    }),
  ],
}));
