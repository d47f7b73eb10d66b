/*
 * Binds an installed expert or team to a conversation and tells the rest of the agent what that
 * means for it. The binding lives in the session's metadata as an id; `teamOf` and `describe` look
 * up the package by that id whenever they are called. Loading and unloading are refused while the
 * conversation is busy, so a turn doesn't change its expert midway.
 */
import { ZarnError } from '#shared/lib/errors';
import type { Expert, ExpertPackages } from './expert-packages.ts';
import { type Params, text } from './params.ts';
import type { Session } from './sessions.ts';
import { Team } from './team.ts';

export interface ExpertsDeps {
  packages: ExpertPackages;
  session(params: Params): Session;
  isBusy(sessionId: string): boolean;
}

/** Manages the expert or team assigned to each conversation. */
export class Experts {
  readonly #deps: ExpertsDeps;

  constructor(deps: ExpertsDeps) {
    this.#deps = deps;
  }

  /**
   * Request handlers by method name. They are arrow functions, so `this` stays bound when they are
   * taken out of this object.
   */
  readonly methods = {
    'expert.install': async (params: Params) => {
      const { id, type } = await this.#deps.packages.install(text(params.expert_id));
      return { expert_id: id, type, warnings: [] };
    },
    'expert.load': async (params: Params) => {
      const { packages } = this.#deps;
      // Uses the installed package if there is one; only `expert.install` replaces it with a fresh
      // download.
      const expert = packages.find(text(params.expert_id)) ?? (await packages.install(text(params.expert_id)));
      // Checked after the possible download, not before: nothing is awaited between here and
      // `bind`, so no turn can start in between.
      const session = this.#idleSession(params);
      // Must be read before `bind` overwrites it.
      const previous = session.metadata.expert_id ?? '';
      this.bind(session, expert);
      return {
        expert_id: expert.id,
        type: expert.type,
        team_name: session.metadata.team_name,
        applied: true,
        pending: false,
        previous_expert_id: previous,
        warnings: [],
      };
    },
    'expert.unload': (params: Params) => {
      const session = this.#idleSession(params);
      // Read before the update below clears them. If no expert was bound, the id falls back to an
      // empty one and `applied` is false.
      const { expert_id: last_expert_id = '', expert_type: type } = session.metadata;
      const bound = { expert_id: undefined, expert_type: undefined, team_name: undefined };
      session.update({ ...bound, last_expert_id, was_expert_type: type });
      return { applied: last_expert_id !== '', type, previous_expert_id: last_expert_id };
    },
    'team.status.get': (params: Params) => this.teamOf(this.#deps.session(params))?.status() ?? {},
    'team.history.get': (params: Params) => Team.history(this.#deps.session(params), Number(params.cursor ?? 0)),
  };

  installed(): Expert[] {
    return this.#deps.packages.list();
  }

  /**
   * `team_name` is set even for a single expert, as undefined, so that the name of an earlier team
   * doesn't stay behind.
   */
  bind(session: Session, { id, type, name }: Expert): void {
    session.update({ expert_id: id, expert_type: type, team_name: type === 'team' ? name : undefined });
  }

  /**
   * Builds a new `Team` on each call. Returns undefined for a single expert, and also if the bound
   * package is no longer installed.
   */
  teamOf(session: Session): Team | undefined {
    const expert = this.#deps.packages.find(session.metadata.expert_id);
    return expert?.type === 'team' ? new Team(session, expert.members) : undefined;
  }

  /** Returns the system prompt's section about the conversation's expert, or else about those who could take over. */
  describe(session: Session): string {
    const expert = this.#deps.packages.find(session.metadata.expert_id);
    if (!expert) {
      // Teams are left out of the list of experts who could take over.
      const single = this.installed().filter(({ type }) => type === 'agent');
      return single.map(({ id, name, description }) => `Expert ${id} (${name}): ${description}`).join('\n');
    }
    const members = expert.members.map(({ id, name, description }) => `Member ${id} (${name}): ${description}`);
    // The expert's own prompt comes first, then a line for each member, if there are any.
    return [`You work as ${expert.name}. ${expert.prompt}`, ...members].join('\n');
  }

  #idleSession(params: Params): Session {
    const session = this.#deps.session(params);
    if (this.#deps.isBusy(session.metadata.session_id)) throw new ZarnError('当前回合执行中', 'EXPERT_BUSY');
    return session;
  }
}
