import type { FrameworkEvent } from '#shared/chat/events';
import type { TeamEvent } from '#shared/skills/experts';

interface BusyMember {
  runId: string;
  event: Extract<TeamEvent, { kind: 'member-status' }>;
}

/**
 * The team members whom this agent process has set to work. The agent's record still calls them busy after the process
 * has been killed.
 */
export class BusyMembers {
  readonly #members = new Map<string, BusyMember>();

  observe(event: FrameworkEvent): void {
    if (event.type !== 'team' || event.event.kind !== 'member-status') return;
    const { runId, event: change } = event;
    const key = JSON.stringify([change.conversationId, change.memberId]);
    if (change.status === 'busy') this.#members.set(key, { runId, event: change });
    else this.#members.delete(key);
  }

  isTeamBusy(conversationId: string): boolean {
    return [...this.#members.values()].some(({ event }) => event.conversationId === conversationId);
  }

  /** Call it after the agent has disconnected. Returns the events that tell the window who has stopped. */
  stopAll(): FrameworkEvent[] {
    const stopped = [...this.#members.values()];
    this.#members.clear();
    const timestamp = Date.now();
    return stopped.map(({ runId, event }) => ({
      type: 'team',
      runId,
      event: { ...event, status: 'offline', timestamp },
    }));
  }
}
