import { useEffect, useMemo, useState } from 'react';
import type { ChatMessage, FileBlock } from '#shared/chat/chat';
import { isHttpUrl } from '#shared/files/preview-targets';
import { artifactFileName, artifactKey } from '../../artifacts/artifact-paths.ts';
import { zarn } from '../../bridge/zarn.ts';
import { answerText } from '../../chat-model/messages.ts';
import { type ChatRun, isRunActive } from '../../chat-model/run.ts';
import { getToolPresentation } from '../../chat-model/tool-presentation.ts';
import { turnWork } from '../../chat-model/turn-tools.ts';
import type { ChatTurn } from '../../chat-model/turns.ts';
import { useAppStore } from '../../store/index.ts';
import { useChatScope } from './chat-scope.ts';

const WRITING_KINDS = new Set(['file-create', 'file-edit', 'command']);

/** What each turn had changed when it was over. The user may have changed these files since. */
const changedByTurn = new Map<string, Set<string>>();

/** Returns the files of earlier answers that a finished turn has changed. The agent may deliver a file only once. */
export function useChangedFiles(turn: ChatTurn, run: ChatRun | undefined): FileBlock[] {
  const { conversationId, isCloud } = useChatScope();
  const isOver = !isCloud && !isRunActive(run);
  const steps = useMemo(() => (isOver ? writingSteps(turn, run) : undefined), [turn, run, isOver]);
  const messages = useAppStore((state) => (steps ? state.messages[conversationId] : undefined));
  const startedAt = turn.user?.createdAt ?? run?.startedAt;
  const endedAt = run?.endedAt ?? turn.responses.at(-1)?.createdAt ?? 0;
  const [changed, setChanged] = useState<FileBlock[]>([]);

  useEffect(() => {
    if (!steps || !messages || !startedAt) return undefined;
    let isCurrent = true;
    const known = changedByTurn.get(turn.id) ?? new Set();
    const named = filesBefore(startedAt, messages).filter(({ url }) => steps.words.includes(artifactFileName(url!)));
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
  }, [messages, turn.id, startedAt, endedAt, steps]);

  return changed;
}

/**
 * Returns the words of a turn that may have changed files, and the paths of those that it surely has. A command needn't
 * contain the name of the file that it changes, but then the answer does.
 */
function writingSteps(turn: ChatTurn, run: ChatRun | undefined): { words: string; paths: string } | undefined {
  const steps = turnWork(turn, run).tools.flatMap((tool) => {
    const { kind, primary } = getToolPresentation(tool);
    return WRITING_KINDS.has(kind) ? [{ input: tool.input, path: kind === 'command' ? '' : primary?.value }] : [];
  });
  if (steps.length === 0) return undefined;
  const answers = [run?.output, ...turn.responses.map(answerText)];
  return {
    words: JSON.stringify([steps.map(({ input }) => input), answers]),
    paths: JSON.stringify(steps.map(({ path }) => path)),
  };
}

function filesBefore(time: number, messages: readonly ChatMessage[]): FileBlock[] {
  const blocks = messages.flatMap(({ role, createdAt, blocks: own }) =>
    role === 'assistant' && createdAt < time ? own : [],
  );
  const files = blocks.filter((block) => block.type === 'file' && !block.isError && block.url && !isHttpUrl(block.url));
  return [...new Map((files as FileBlock[]).map((file) => [artifactKey(file.url!), file])).values()];
}
