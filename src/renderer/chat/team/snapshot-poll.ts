import type { TeamSessionState } from '../../store/teams/team-state.ts';

const FIRST_INTERVAL_MS = 1000;
const LONGEST_INTERVAL_MS = 8000;
const GROWTH = 1.6;
const EVENT_FRESH_MS = 3000;

interface PollDeps {
  team(): TeamSessionState;
  refresh(): Promise<void>;
  lastEventAt(): number;
  isHidden(): boolean;
}

function snapshotFingerprint({ teamId, members, tasks }: TeamSessionState): string {
  return JSON.stringify([teamId, members.map(({ memberId, name, status }) => [memberId, name, status]), tasks]);
}

/** Reads a team's snapshot while no events arrive, more rarely the longer it stays the same. Returns a stop function. */
export function pollSnapshot({ team, refresh, lastEventAt, isHidden }: PollDeps): () => void {
  let interval = FIRST_INTERVAL_MS;
  let isStopped = false;
  let timer = setTimeout(tick, interval);

  async function nextInterval(): Promise<number> {
    if (isHidden()) return interval;
    if (Date.now() - lastEventAt() < EVENT_FRESH_MS) return FIRST_INTERVAL_MS;
    const before = snapshotFingerprint(team());
    await refresh();
    if (snapshotFingerprint(team()) !== before) return FIRST_INTERVAL_MS;
    return Math.min(Math.round(interval * GROWTH), LONGEST_INTERVAL_MS);
  }

  async function tick(): Promise<void> {
    interval = await nextInterval();
    if (!isStopped) timer = setTimeout(tick, interval);
  }

  return () => {
    isStopped = true;
    clearTimeout(timer);
  };
}
