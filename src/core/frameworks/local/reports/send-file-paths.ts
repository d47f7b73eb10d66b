import { isFields, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { isLocalPath } from '../turns/file-moderator.ts';

const PATH_FIELDS = ['abs_file_path_list', 'fileLocalUrls', 'file_local_urls', 'paths', 'files'];

export const isSendFileTool = (name: string): boolean => /^send_files?(?:_to_user)?$/i.test(name);

/** Returns the local files that a call of the send-file tool names. */
export function extractSendFilePathsFromToolArgs(args: unknown): string[] {
  const value = parseIfJson(args);
  if (!isFields(value)) return normalizeSendFilePathList(value).filter(isLocalPath);
  const list = PATH_FIELDS.map((field) => value[field]).find((given) => given !== undefined && given !== null);
  return [...new Set(normalizeSendFilePathList(list).filter(isLocalPath))];
}

function normalizeSendFilePathList(raw: unknown): string[] {
  const value = parseIfJson(raw);
  if (!Array.isArray(value)) return [textOf(value) ?? []].flat();
  return value.flatMap((item: unknown) => {
    const path = isFields(item) ? (textOf(item.path) ?? textOf(item.file_path) ?? textOf(item.abs_path)) : textOf(item);
    return path ?? [];
  });
}

function parseIfJson(value: unknown): unknown {
  const text = textOf(value);
  return text && /^(?:\{.*\}|\[.*\])$/s.test(text) ? (parseJson(text) ?? text) : value;
}
