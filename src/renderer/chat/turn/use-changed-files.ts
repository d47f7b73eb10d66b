import { useEffect, useMemo, useState } from 'react';
import type { ChatMessage, FileBlock } from '#shared/chat/chat';
import { isHttpUrl } from '#shared/files/preview-targets';
import { artifactFileName, artifactKey } from '../../artifacts/artifact-paths.ts';
import { useMadeFiles } from '../../artifacts/made-files.ts';
import { zarn } from '../../bridge/zarn.ts';
import { type ChatRun, isRunActive } from '../../chat-model/run.ts';
import type { ChatTurn } from '../../chat-model/turns.ts';
import { periodOf, writingSteps } from '../../chat-model/writing-steps.ts';
import { useAppStore } from '../../store/index.ts';
import { useChatScope } from './chat-scope.ts';

/** What each turn had changed when it was over. The user may have changed these files since. */
const changedByTurn = new Map<string, Set<string>>();

/**
 * Returns the files that a finished turn has changed or made without delivering them. Of those of earlier answers, the
 * agent may deliver a file only once.
 */
export function useChangedFiles(turn: ChatTurn, run: ChatRun | undefined): FileBlock[] {
  const { conversationId, isCloud } = useChatScope();
  const isOver = !isCloud && !isRunActive(run);
  const steps = useMemo(() => (isOver ? writingSteps(turn, run) : undefined), [turn, run, isOver]);
  const messages = useAppStore((state) => (steps ? state.messages[conversationId] : undefined));
  const made = useMadeFiles((state) => state[conversationId]);
  const { from: startedAt, to: endedAt } = periodOf(turn, run);
  const [changed, setChanged] = useState<FileBlock[]>([]);

  useEffect(() => {
    if (!steps || !messages || !startedAt) return undefined;
    let isCurrent = true;
    const known = changedByTurn.get(turn.id) ?? new Set();
    const earlier = Object.values(made ?? {}).flatMap(({ from, files }) => (from < startedAt ? files : []));
    const named = [...earlier, ...filesBefore(startedAt, messages)].filter(({ url }) =>
      steps.words.includes(artifactFileName(url!)),
    );
    void Promise.all(
      named.map(async (file) => {
        const key = artifactKey(file.url!);
        if (known.has(key)) return [file];
        const { modifiedAt = 0 } = await zarn.files.stat(file.url!).catch(() => ({ modifiedAt: 0 }));
        // A command may only have read the file, which the user or a later turn has changed.
        const end = steps.paths.includes(artifactFileName(file.url!)) ? Infinity : endedAt;
        if (modifiedAt < startedAt || modifiedAt > end) return [];
        changedByTurn.set(turn.id, known.add(key));
        return [file];
      }),
    ).then((files) => isCurrent && setChanged(files.flat()));
    return () => {
      isCurrent = false;
    };
  }, [messages, made, turn.id, startedAt, endedAt, steps]);

  // Some programs replace a file that they change with a new one.
  const isChanged = ({ url }: FileBlock) => changed.some((file) => artifactKey(file.url!) === artifactKey(url!));
  return [...changed, ...(made?.[turn.id]?.files.filter((file) => !isChanged(file)) ?? [])];
}

function filesBefore(time: number, messages: readonly ChatMessage[]): FileBlock[] {
  const blocks = messages.flatMap(({ role, createdAt, blocks: own }) =>
    role === 'assistant' && createdAt < time ? own : [],
  );
  const files = blocks.filter((block) => block.type === 'file' && !block.isError && block.url && !isHttpUrl(block.url));
  return [...new Map((files as FileBlock[]).map((file) => [artifactKey(file.url!), file])).values()];
}
