import { BoundedMap } from '#shared/lib/bounded-map';
import type { ReportTurnSnapshot, ReportTurnState } from './turn-state.ts';

const MAX_REMEMBERED_TURNS = 50;
/** How long the cloud may still repeat a title that was replaced. */
const ECHO_MS = 10_000;

/** The ids of a conversation's latest turns, and its former titles. */
export class RecentTurns {
  latestInteractionId: string | undefined;
  /** Run ids by sync interaction id. */
  readonly runIds = new BoundedMap<string>(MAX_REMEMBERED_TURNS);
  /** Oldest first. */
  #snapshots: ReportTurnSnapshot[] = [];
  /** When a rename replaced each title. */
  readonly #formerTitles = new Map<string, number>();

  rememberSyncId(syncInteractionId: string, runId: string): void {
    this.latestInteractionId = syncInteractionId;
    this.runIds.set(syncInteractionId, runId);
  }

  rememberReportTurn(turn: ReportTurnState): void {
    const { convId, syncInteractionId, runId, title, sandboxType, type, workspace, workspaceName } = turn;
    const snapshot = { convId, syncInteractionId, runId, title, sandboxType, type, workspace, workspaceName };
    const others = this.#snapshots.filter((known) => known.syncInteractionId !== syncInteractionId);
    this.#snapshots = [...others, snapshot].slice(-MAX_REMEMBERED_TURNS);
    this.rememberSyncId(syncInteractionId, runId);
  }

  rename(title: string): void {
    for (const snapshot of this.#snapshots) {
      this.#formerTitles.set(snapshot.title, Date.now());
      snapshot.title = title;
    }
    this.#formerTitles.delete(title);
  }

  isFormerTitle(title: string): boolean {
    return Date.now() - (this.#formerTitles.get(title) ?? -Infinity) < ECHO_MS;
  }

  findReportTurn(runId: string, syncInteractionId?: string): ReportTurnSnapshot | undefined {
    const source = runId.trim();
    return (
      this.#snapshots.findLast((turn) => source && turn.runId === source) ??
      this.#snapshots.findLast((turn) => turn.syncInteractionId === syncInteractionId?.trim())
    );
  }
}
