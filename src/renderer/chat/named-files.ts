import type { LocatedFile } from '#shared/files/files';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { isHttpUrl } from '#shared/files/preview-targets';
import { visibleText } from '#shared/lib/visible-text';
import { type AnswerFiles, deliveredFile, extractPanelData, messagesUntil } from '../artifacts/artifacts.ts';
import { isFileGone } from '../artifacts/file-actions.tsx';
import { zarn } from '../bridge/zarn.ts';
import { fileKey } from '../chat-model/composer-draft.ts';
import { filesOfSteps } from '../chat-model/tool-presentation.ts';
import { showToast, useAppStore } from '../store/index.ts';
import { isComposerInCloud } from '../store/uploads.ts';
import { folderOwnerOf } from '../store/workspace-choice.ts';

/** Long enough to read a path. */
const NAMESAKES_MS = 6000;

/** The files that were found by the agent's words. The same words of an answer never mean another file later. */
const locatedFiles = new Map<string, string>();

/** Finds the file that a conversation names, in an answer if one is given. If there is none, the path is what it says. */
export async function locateNamedFile(
  conversationId: string,
  name: string,
  answer?: AnswerFiles,
): Promise<LocatedFile> {
  const key = JSON.stringify([conversationId, name, answer?.turn.id]);
  const known = isHttpUrl(name) ? name : locatedFiles.get(key);
  if (known) return { path: known };
  const state = useAppStore.getState();
  const all = state.messages[conversationId] ?? [];
  const messages = answer ? messagesUntil(all, answer.turn) : all;
  const delivered = extractPanelData(messages).artifacts.map(({ path }) => path);
  const run = state.runs[conversationId];
  const latest = run?.userMessageId === answer?.turn.user?.id ? run?.tools : [];
  const request = {
    ...folderOwnerOf(state, conversationId),
    path: name,
    used: [...filesOfSteps(messages, latest), ...delivered],
  };
  const file = await zarn.workspaces.locateFile(request).catch(() => undefined);
  if (file?.ok) {
    if (!file.isFolder && !(await isFileGone(file.path))) locatedFiles.set(key, file.path);
    return file;
  }
  // A cloud task has no folder. Its agent knows the files by the names that it gave them.
  const isNamed = answer && isComposerInCloud(state, conversationId);
  return { path: (isNamed && deliveredFile(name, messages, answer)) || name };
}

/** Says which file was opened if the task's folder has others of that name. */
export async function tellNamesakes(conversationId: string, path: string): Promise<void> {
  const name = fileNameFromPath(path);
  const request = { ...folderOwnerOf(useAppStore.getState(), conversationId), query: name };
  const found = await zarn.workspaces.searchFiles(request).catch(() => undefined);
  const namesakes = found?.ok ? found.entries.filter((file) => file.name === name) : [];
  const opened = namesakes.find((file) => fileKey(file.path) === fileKey(path));
  if (opened && namesakes.length > 1)
    showToast(`还有其他同名文件，打开的是 ${visibleText(opened.relativePath)}`, NAMESAKES_MS);
}
