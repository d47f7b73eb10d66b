import type { NewFile } from '#shared/files/files';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { fileKey } from './composer-draft.ts';
import { answerText } from './messages.ts';
import type { ChatRun } from './run.ts';
import { getToolPresentation } from './tool-presentation.ts';
import { turnTools, turnWork } from './turn-tools.ts';
import type { ChatTurn } from './turns.ts';

const WRITING_KINDS = new Set(['file-create', 'file-edit', 'command']);
/** More are an installation or a build, of which only what the agent names is a result. */
const MAX_UNNAMED = 12;

interface WritingSteps {
  /** The words of the turn that may name what it has written. */
  words: string;
  /** The paths of the files that it surely has. */
  paths: string;
}

/** A command needn't contain the name of the file that it writes, but then the answer may. */
export function writingSteps(turn: ChatTurn, run: ChatRun | undefined): WritingSteps | undefined {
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

export function hasCommand(turn: ChatTurn, run: ChatRun | undefined): boolean {
  return (run?.tools ?? turnTools(turn)).some((tool) => getToolPresentation(tool).kind === 'command');
}

export function periodOf(turn: ChatTurn, run: ChatRun | undefined): { from: number; to: number } {
  return {
    from: turn.user?.createdAt ?? run?.startedAt ?? 0,
    to: run?.endedAt ?? turn.responses.at(-1)?.createdAt ?? 0,
  };
}

/**
 * Returns the new files that a turn's commands have made. Into a project, the user and other tasks write too, so only
 * those count that the turn names.
 */
export function filesOfCommands(
  turn: ChatTurn,
  run: ChatRun | undefined,
  files: readonly NewFile[],
  isProject: boolean,
): NewFile[] {
  const { from, to } = periodOf(turn, run);
  // The files that the phone sends along are stored there too.
  const sent = new Set(turn.user?.blocks.map((block) => 'url' in block && block.url && fileKey(block.url)));
  const created = files.filter(
    ({ path, createdAt }) => createdAt >= from && createdAt <= to && !sent.has(fileKey(path)),
  );
  const steps = created.length > 0 ? writingSteps(turn, run) : undefined;
  if (!steps) return [];
  const made = created.filter(({ path }) => !steps.paths.includes(fileNameFromPath(path)));
  const named = made.filter(({ path }) => steps.words.includes(fileNameFromPath(path)));
  return isProject || made.length > MAX_UNNAMED ? named : made;
}
