import * as z from 'zod/mini';
import type { PermissionProfile } from '#shared/chat/permission';
import type { ChatSearchRequest, ChatSearchWarmRequest } from '#shared/chat/search';
import { checkedByHandler, defineArguments, folderOwner, optionalNumber, optionalText, text, texts } from './define.ts';

export const chat = defineArguments('chat', () => ({
  send: [
    checkedByHandler<string>(),
    checkedByHandler<string>(),
    z.object({
      permissionProfile: checkedByHandler<PermissionProfile>(),
      model: optionalText,
      workspaceId: optionalText,
      projectDir: optionalText,
      expert: optionalText,
      attachments: z.optional(
        z.array(
          z.object({
            name: text,
            mimeType: optionalText,
            uri: optionalText,
            dataBase64: optionalText,
            fileId: optionalText,
            path: optionalText,
          }),
        ),
      ),
      attachedPaths: z.optional(texts),
      connectors: z.optional(z.array(z.object({ id: text, name: text, skillName: text }))),
      interactionId: optionalText,
    }),
  ],
  abort: [text, optionalText],
  listConversations: [z.optional(texts)],
  getMessages: [text, optionalNumber, optionalText, z.optional(z.object({ teamTimeline: z.optional(z.boolean()) }))],
  getHistoryPage: [
    text,
    z.object({ cursor: z.nullable(text), limit: z.number(), teamTimeline: z.optional(z.boolean()) }),
    optionalText,
  ],
  createConversation: [
    optionalText,
    optionalText,
    z.enum(['devu', 'code', 'design']),
    optionalText,
    z.optional(z.enum(['agent', 'team'])),
  ],
  renameConversation: [text, text, optionalText],
  deleteConversation: [text, optionalText],
  deleteConversations: [z.array(z.object({ id: text, workspaceId: optionalText }))],
  markTopicRead: [text],
  updateTopicProperty: [text, checkedByHandler<PermissionProfile>()],
  searchMessages: [checkedByHandler<ChatSearchRequest>()],
  cancelMessageSearch: [text],
  warmMessageSearch: [checkedByHandler<ChatSearchWarmRequest>()],
  getWorkspaceDiff: [folderOwner],
  watchWorkspaceDiff: [folderOwner],
  unwatchWorkspaceDiff: [text],
}));
