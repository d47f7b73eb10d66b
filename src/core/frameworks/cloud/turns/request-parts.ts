import { appendNameSuffix } from '#core/drive';
import type { ChatAttachment } from '#shared/chat/chat';
import { distinctName } from '#shared/files/distinct-name';
import type { CloudMessagePart } from '../client/frames.ts';

export interface TurnModel {
  modelName?: string;
  /** The kinds of input that the model accepts. */
  modelInput?: string[];
}

/** An attachment with neither a URL nor inline data is left out. */
export function buildTurnParts(text: string, model: TurnModel, attachments: ChatAttachment[]): CloudMessagePart[] {
  const variables = { ...(model.modelName && { clientVariables: model }), systemVariables: { device_type: 'winpc' } };
  const names = new Set<string>();
  const files = attachments.flatMap((attachment): CloudMessagePart[] => {
    const { mimeType, uri, dataBase64: bytes } = attachment;
    // The agent may keep them all in one folder. The text tells them apart by theirs.
    const ownName = distinctName(attachment, attachments).replaceAll('/', '-');
    let name = ownName;
    for (let number = 1; names.has(name.toLowerCase()); number += 1) name = appendNameSuffix(ownName, number);
    names.add(name.toLowerCase());
    if (uri) return [{ kind: 'file', file: { name, mimeType, uri } }];
    return bytes ? [{ kind: 'file', file: { name, mimeType, bytes } }] : [];
  });
  return [{ kind: 'data', data: { variables } }, { kind: 'text', text }, ...files];
}
