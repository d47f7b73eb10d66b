import { useEffect, useRef } from 'react';
import type { NewFile } from '#shared/files/files';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { useMadeFiles } from '../artifacts/made-files.ts';
import { zarn } from '../bridge/zarn.ts';
import { isRunActive } from '../chat-model/run.ts';
import { type ChatTurn, liveRunForTurn } from '../chat-model/turns.ts';
import { filesOfCommands, hasCommand, periodOf } from '../chat-model/writing-steps.ts';
import { useAppStore } from '../store/index.ts';
import { folderOwnerOf, isUserSelectableWorkspace } from '../store/workspace-choice.ts';

/** Finds the files that the commands of finished turns have made in the task's folder. */
export function useFindingMadeFiles(conversationId: string, isCloud: boolean, turns: readonly ChatTurn[]): void {
  const isRunning = useAppStore((state) => isRunActive(state.runs[conversationId]));
  const searched = useRef('');

  useEffect(() => {
    if (isCloud || isRunning) return;
    const state = useAppStore.getState();
    const all = turns.map((turn, index) => {
      const run = liveRunForTurn(turn, state.runs[conversationId], index === turns.length - 1);
      return { turn, run, ...periodOf(turn, run) };
    });
    const withCommands = all.filter(({ turn, run }) => hasCommand(turn, run));
    const key = JSON.stringify(withCommands.map(({ turn, to }) => [turn.id, to]));
    if (withCommands.length === 0 || key === searched.current) return;
    searched.current = key;

    const owner = folderOwnerOf(state, conversationId);
    const workspace = state.workspaces.find(({ id }) => id === owner.workspaceId);
    const isProject = workspace ? isUserSelectableWorkspace(workspace) : !!owner.workspaceId;
    const since = Math.min(...withCommands.map(({ from }) => from));
    void zarn.workspaces
      .findNewFiles({ ...owner, since })
      .catch(() => undefined)
      .then((found) => {
        if (!found?.ok) return;
        const made = withCommands.flatMap(({ turn, run, from }) => {
          const files = filesOfCommands(turn, run, found.files, isProject).map(toBlock);
          return files.length > 0 ? [[turn.id, { from, files }] as const] : [];
        });
        // What the user has saved since may count as created later.
        useMadeFiles.setState(({ [conversationId]: known }) => ({
          [conversationId]: { ...Object.fromEntries(made), ...known },
        }));
      });
  }, [conversationId, isCloud, isRunning, turns]);
}

const toBlock = ({ path }: NewFile) => ({ type: 'file' as const, name: fileNameFromPath(path), url: path });
