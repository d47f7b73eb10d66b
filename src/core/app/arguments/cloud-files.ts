import * as z from 'zod/mini';
import type { CloudListOptions } from '#shared/drive/files';
import { checkedByHandler, defineArguments, optionalFlag, optionalText, settledPath, text, texts } from './define.ts';

export const cloudFiles = defineArguments('cloudFiles', () => ({
  list: [optionalText, optionalText, checkedByHandler<CloudListOptions | undefined>()],
  download: [
    z.object({
      id: text,
      name: optionalText,
      size: z.nullish(z.number()),
      use: z.optional(z.enum(['open', 'restore', 'attach'])),
      transferId: optionalText,
      subdir: optionalText,
      destPath: optionalText,
    }),
  ],
  upload: [
    z.object({
      path: settledPath,
      name: optionalText,
      parentId: optionalText,
      transferId: optionalText,
      overwrite: z.optional(z.union([z.boolean(), z.enum(['changed', 'unchanged', 'beside'])])),
      refusesSameName: optionalFlag,
    }),
  ],
  renewAttached: [texts, optionalText],
  hasLocalChanges: [text],
  cancelUpload: [text],
  cancelDownload: [text],
  createFolder: [
    z.object({ name: text, parentId: optionalText, reuseIfExists: optionalFlag, renameIfExists: optionalFlag }),
  ],
  remove: [z.object({ id: text })],
  rename: [z.object({ id: text, name: text })],
}));
