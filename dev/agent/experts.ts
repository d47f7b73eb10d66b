import { join } from 'node:path';
import { ZarnError } from '#shared/lib/errors';
import type { Session } from './sessions.ts';
import { StateFile } from './state-file.ts';
import { Team } from './team.ts';

interface Expert {
  id: string;
  type: 'agent' | 'team';
  name: string;
  description: string;
  metadata: { profession: string; quickPrompts: string[] };
  members?: { id: string; name: string; description: string; role: 'lead' | 'member' }[];
}

export const EXPERTS: Expert[] = [
  {
    id: 'editor',
    type: 'agent',
    name: '文字编辑',
    description: '把稿子改得简明准确',
    metadata: { profession: '编辑', quickPrompts: ['帮我改一改这篇稿子'] },
  },
  {
    id: 'report-team',
    type: 'team',
    name: '报告小组',
    description: '一起完成一份报告',
    metadata: { profession: '专家团', quickPrompts: ['写一份行业报告'] },
    members: [
      { id: 'leader', name: '组长', description: '分派任务', role: 'lead' },
      { id: 'writer', name: '撰稿人', description: '写出报告', role: 'member' },
      { id: 'checker', name: '核对员', description: '核对数字', role: 'member' },
    ],
  },
];

export interface ExpertsDeps {
  workspace: string;
  session(params: Record<string, unknown>): Session;
  isBusy(sessionId: string): boolean;
}

/** Manages the expert or team assigned to each conversation. */
export class Experts {
  readonly #deps: ExpertsDeps;
  readonly #state: StateFile<{ installed: string[] }>;

  constructor(deps: ExpertsDeps) {
    this.#deps = deps;
    this.#state = new StateFile(join(deps.workspace, 'agent/experts.json'), { installed: [] });
  }

  readonly methods = {
    'expert.list': ({ source }: { source?: string }) => {
      const rows = EXPERTS.map((expert) => ({ ...expert, source: this.#isInstalled(expert.id) ? 'local' : 'repo' }));
      return { experts: rows.filter((row) => !source || row.source === source) };
    },
    'expert.install': ({ expert_id }: { expert_id?: string }) => {
      const { id, type } = findExpert(expert_id);
      if (!this.#isInstalled(id)) this.#state.write({ installed: [...this.#state.read().installed, id] });
      return { expert_id: id, type, warnings: [] };
    },
    'expert.load': (params: { expert_id?: string }) => {
      const session = this.#idleSession(params);
      const { id, type, name } = findExpert(params.expert_id);
      this.methods['expert.install'](params);
      const previous = session.metadata.expert_id ?? '';
      const team_name = type === 'team' ? name : undefined;
      session.update({ expert_id: id, expert_type: type, team_name });
      return {
        expert_id: id,
        type,
        team_name,
        applied: true,
        pending: false,
        previous_expert_id: previous,
        warnings: [],
      };
    },
    'expert.unload': (params: object) => {
      const session = this.#idleSession(params);
      const { expert_id: last_expert_id = '', expert_type: type } = session.metadata;
      const bound = { expert_id: undefined, expert_type: undefined, team_name: undefined };
      session.update({ ...bound, last_expert_id, was_expert_type: type });
      return { applied: last_expert_id !== '', type, previous_expert_id: last_expert_id };
    },
    'team.status.get': (params: object) => this.teamOf(this.#deps.session({ ...params }))?.status() ?? {},
    'team.history.get': ({ cursor = 0, ...params }: { cursor?: number }) =>
      Team.history(this.#deps.session(params), cursor),
  };

  teamOf(session: Session): Team | undefined {
    const { members } = EXPERTS.find(({ id }) => id === session.metadata.expert_id) ?? {};
    return members && new Team(session, members);
  }

  /** Returns the expert's section of the system prompt. */
  describe(session: Session): string {
    const expert = EXPERTS.find(({ id }) => id === session.metadata.expert_id);
    return expert ? `You work as ${expert.name}: ${expert.description}` : '';
  }

  #isInstalled(id: string): boolean {
    return this.#state.read().installed.includes(id);
  }

  #idleSession(params: object): Session {
    const session = this.#deps.session({ ...params });
    if (this.#deps.isBusy(session.metadata.session_id)) throw new ZarnError('当前回合执行中', 'EXPERT_BUSY');
    return session;
  }
}

function findExpert(id: string | undefined): Expert {
  const expert = EXPERTS.find((candidate) => candidate.id === id);
  if (!expert) throw new ZarnError(`没有专家 ${id}`, 'EXPERT_NOT_FOUND');
  return expert;
}
