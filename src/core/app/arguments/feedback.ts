import * as z from 'zod/mini';
import type { FeedbackVote } from '#shared/bridge/feedback';
import { checkedByHandler, defineArguments, optionalNumber, optionalText, text, texts } from './define.ts';

export const feedback = defineArguments('feedback', () => ({
  submit: [
    z.object({
      type: text,
      content: text,
      tags: texts,
      srcChannel: optionalText,
      datetime: optionalText,
      timestamp: optionalText,
      contactInfo: optionalText,
      sessionId: optionalText,
      interactionId: optionalText,
      problemOneLevel: optionalText,
      problemSecondLevel: optionalText,
      logScope: z.enum(['NONE', 'ONE_DAY', 'THREE_DAYS', 'SEVEN_DAYS']),
      attachments: z.optional(z.array(z.object({ name: text, mime: text, data: text }))),
      agentInfo: z.optional(z.object({ agentId: optionalText })),
    }),
  ],
  like: [
    z.object({
      sessionId: checkedByHandler<string>(),
      messageId: checkedByHandler<string>(),
      likeOrDislike: checkedByHandler<FeedbackVote['likeOrDislike']>(),
      intent: optionalText,
      interactionId: optionalText,
      dialogId: optionalText,
      query: optionalText,
      answer: optionalText,
    }),
  ],
  list: [z.optional(z.object({ limit: optionalNumber, start: optionalText, type: optionalText }))],
  detail: [checkedByHandler<string>()],
  receipt: [checkedByHandler<string>()],
  remove: [checkedByHandler<string>()],
}));
