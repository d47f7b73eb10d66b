import { create } from 'zustand';
import type { FileBlock } from '#shared/chat/chat';
import { userSwitch } from '../store/index.ts';

interface MadeFiles {
  /** When the turn began. */
  from: number;
  files: FileBlock[];
}

/** The files that the agent's commands have made, by conversation and turn. The agent needn't deliver them. */
export const useMadeFiles = create<Record<string, Record<string, MadeFiles>>>()(() => ({}));

userSwitch.register({ reset: () => useMadeFiles.setState({}, true) });
