import { useEffect, useState } from 'react';
import type { FolderOwner } from '#shared/bridge/files';
import type { ReviewBranchList, ReviewDiffResult } from '#shared/files/review';
import { errorCode } from '#shared/lib/errors';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { zarn } from '../bridge/zarn.ts';

interface ReviewState {
  diff?: ReviewDiffResult;
  branches?: ReviewBranchList;
  error?: string;
}

/** The folder's uncommitted changes. They are read and followed only while the pane is in front. */
export function useReview({ workspaceId, conversationId }: FolderOwner, active: boolean) {
  const [state, setState] = useState<ReviewState>({});
  const [attempt, setAttempt] = useState(0);

  useEffect(() => {
    if (!active) return;
    const owner = { workspaceId, conversationId };
    let newest = 0;

    async function read(): Promise<void> {
      const turn = ++newest;
      const next = await Promise.all([
        zarn.review.getDiff(owner),
        zarn.review.listBranches(owner).catch(() => undefined),
      ]).then(
        ([diff, branches]) => ({ diff, branches }),
        (error: unknown) => ({ error: reviewErrorText(error, '无法读取代码变更，请稍后重试') }),
      );
      if (turn === newest) setState(next);
    }

    // Without a watch the user can still refresh by hand.
    const watching = zarn.review.watch(owner).catch(() => undefined);
    let watchId: string | undefined;
    void watching.then((watch) => (watchId = watch?.watchId));
    const unsubscribe = zarn.review.onChanged((change) => void (change.watchId === watchId && read()));
    void read();
    return () => {
      newest += 1;
      unsubscribe();
      watching.then((watch) => watch && zarn.review.unwatch(watch.watchId)).catch(() => undefined);
    };
  }, [workspaceId, conversationId, active, attempt]);

  return { ...state, refresh: () => setAttempt((count) => count + 1) };
}

/** Git's own messages are not meant for users. */
export function reviewErrorText(error: unknown, fallback: string): string {
  if (errorCode(error) === 'NOT_A_REPOSITORY') return '当前工作空间不是 git 仓库，没有可审查的变更';
  const text = friendlyIpcErrorMessage(error, fallback);
  return /^\p{Script=Han}/u.test(text) ? text : fallback;
}

/** The current text of a changed file. Undefined while it is being read, null if it can't be read as text. */
export function useFileText({ workspaceId, conversationId }: FolderOwner, file: { filePath: string }) {
  const [text, setText] = useState<string | null>();
  useEffect(() => {
    let isCurrent = true;
    zarn.files.readPreview(workspaceId ?? '', file.filePath, conversationId).then(
      (reply) => isCurrent && setText(reply.ok && reply.kind === 'text' ? reply.content : null),
      () => isCurrent && setText(null),
    );
    return () => {
      isCurrent = false;
    };
  }, [workspaceId, conversationId, file]);
  return text;
}
