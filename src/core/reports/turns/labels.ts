import { initialTaskTitle } from '#shared/chat/titles';
import { restoreVisibleUserText } from '#shared/chat/user-context';
import { fileTypeOf } from '#shared/files/preview-kinds';

/** A conversation without a title of its own is reported under the start of its question. */
export function resolveConversationReportTitle(title: string | undefined, query: string): string {
  const own = title?.trim() ?? '';
  return own && own !== '新对话' ? own : initialTaskTitle(restoreVisibleUserText(query)) || own;
}

export function isReportImageArtifact(name: string, mimeType?: string): boolean {
  return [mimeType, fileTypeOf(name).mime].some((type) => type?.toLowerCase().startsWith('image/'));
}
