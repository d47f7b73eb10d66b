import { type DraftContent, fileKey, filesOf } from '../../chat-model/composer-draft.ts';
import { userSwitch } from '../../store/index.ts';

/**
 * The system's clipboard gets chips as text, so that any program can use it. What was copied last is therefore also
 * kept here. It isn't in the clipboard as a format of our own, because a web page could then attach the user's files.
 */
let copied: { text: string; content: DraftContent } | undefined;
const keptFiles = new Set<string>();

userSwitch.register({ reset: () => (copied = undefined) });

export function rememberCopied(text: string, content: DraftContent): void {
  if (content.chips.length > 0) copied = { text, content };
  for (const { path } of filesOf(content)) keepFile(path);
}

/** Returns undefined if the pasted text is not what was copied here last. */
export function copiedContent(pasted: string): DraftContent | undefined {
  // Windows changes the line breaks.
  return copied?.text === pasted.replace(/\r\n?/g, '\n') ? copied.content : undefined;
}

/** For a file that another message uses too, or will once it is pasted. It stays when its chip is removed. */
export function keepFile(path: string): void {
  keptFiles.add(fileKey(path));
}

export function isKept(path: string): boolean {
  return keptFiles.has(fileKey(path));
}
