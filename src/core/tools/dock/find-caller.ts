import { delay } from '#shared/lib/async';
import { type Fields, stringOf } from '#shared/lib/fields';

/** The event that tells of a command may arrive after the command has begun. */
const EVENT_MS = 2000;
const EVENT_POLL_MS = 100;

export interface CallerDeps {
  /** The conversations in which the agent is working right now. */
  runningConversations(): string[];
  taskFolder(conversationId: string): Promise<string | undefined>;
  isSameFolder(a: string, b: string): boolean;
  /** The tool calls that have no result yet, or undefined for a scheduled run, which doesn't tell its calls. */
  openCalls(conversationId: string): string[] | undefined;
}

/**
 * A skill's process isn't told its conversation. It is found by the folder in which the process was started, and among
 * tasks that share a folder by the command that the agent is running. Returns undefined if several fit.
 */
export async function findCaller(deps: CallerDeps, { folder, command }: Fields): Promise<string | undefined> {
  const running = [...new Set(deps.runningConversations())];
  if (running.length < 2) return running[0];
  const folders = await Promise.all(running.map((id) => deps.taskFolder(id).catch(() => undefined)));
  const isThere = (each: string | undefined) => each && typeof folder === 'string' && deps.isSameFolder(each, folder);
  const neighbours = running.filter((_, index) => isThere(folders[index]));
  if (neighbours.length === 1) return neighbours[0];

  const [program, ...words] = Array.isArray(command) ? command.flatMap((word) => stringOf(word) ?? []) : [];
  if (!program) return undefined;
  const candidates = neighbours.length > 0 ? neighbours : running;
  /** Quoting and masking may have changed some words. But a call that is only similar may also be a scheduled run's. */
  const mustBeSame = candidates.some((id) => !deps.openCalls(id));
  const likeness = (call: string) => {
    const found = words.filter((word) => call.includes(word)).length;
    return call.includes(program) && (found === words.length || !mustBeSame) ? 1 + found : 0;
  };
  for (const deadline = Date.now() + EVENT_MS; Date.now() < deadline; await delay(EVENT_POLL_MS)) {
    const scores = candidates.map((id) => Math.max(0, ...(deps.openCalls(id) ?? []).map(likeness)));
    const best = Math.max(...scores);
    if (best > 0 && scores.indexOf(best) === scores.lastIndexOf(best)) return candidates[scores.indexOf(best)];
  }
  // If no other task is running the program, the caller is the scheduled run.
  const silent = candidates.filter((id) => !deps.openCalls(id));
  const isOthers = candidates.some((id) => deps.openCalls(id)?.some((call) => call.includes(program)));
  return silent.length === 1 && !isOthers ? silent[0] : undefined;
}
