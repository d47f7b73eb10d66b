import * as z from 'zod/mini';
import type { SettledPath } from '#shared/bridge/files';
import type { EditorFileWriteRequest } from '#shared/files/files';
import { checkedByHandler, defineArguments, flag, optionalNumber, optionalText, settledPath, text } from './define.ts';

export const files = defineArguments('files', () => ({
  selectDirectory: [optionalText],
  openPath: [settledPath],
  showInFolder: [settledPath],
  stat: [text],
  pathForDrop: [z.object({ heldFile: z.number() })],
  admitPaths: [checkedByHandler<string[]>()],
  deletePastedImage: [checkedByHandler<string>()],
  keepUnsentTexts: [z.record(text, z.unknown())],
  readPreview: [
    checkedByHandler<string>(),
    checkedByHandler<string>(),
    checkedByHandler<string | undefined>(),
    z.optional(flag),
  ],
  isOutside: [text, text, optionalText],
  readEditorFile: [checkedByHandler<string>(), checkedByHandler<string>(), checkedByHandler<string | undefined>()],
  writeEditorFile: [
    checkedByHandler<string>(),
    checkedByHandler<string>(),
    checkedByHandler<EditorFileWriteRequest>(),
    checkedByHandler<string | undefined>(),
  ],
  uploadCloud: [checkedByHandler<string>()],
  riskCheck: [
    z.object({
      name: checkedByHandler<string>(),
      mimeType: z.optional(checkedByHandler<string>()),
      url: checkedByHandler<string>(),
      localPath: z.optional(checkedByHandler<string>()),
    }),
  ],
  findMovedFile: [text],
  locateCloudFile: [text, text],
  listCloudTaskFiles: [text],
  noteCloudTaskFile: [text, text, optionalNumber],
  redownloadCloudFile: [text, text, optionalText],
  share: [checkedByHandler<string>(), checkedByHandler<SettledPath[]>()],
}));
