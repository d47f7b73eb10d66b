import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ZarnError } from '#shared/lib/errors';
import { StateFile } from './state-file.ts';

const SKILL_FILE = 'SKILL.md';

/** Skills that this agent can install. */
const OFFERED: Record<string, string> = {
  会议纪要: `---
description: 把会议记录整理成纪要
version: 1.0.0
---
先写结论，再列待办事项，每项写明负责人和期限。
`,
  数据看板: `---
description: 用表格做一页数据看板
requires: spreadsheet
---
每个指标一行，写出本期、上期和变化。
`,
};

/** Installed skills, one folder each. Other programs may add folders too. */
export class Skills {
  readonly #folder: string;
  readonly #state: StateFile<{ disabled: string[] }>;

  constructor(workspace: string) {
    this.#folder = join(workspace, 'agent/skills');
    this.#state = new StateFile(join(workspace, 'agent/disabled-skills.json'), { disabled: [] });
  }

  readonly methods = {
    'skills.list': () => ({ skills: this.#names().map((name) => this.#row(name)) }),
    'skills.get': ({ name }: { name?: string }) => ({ ...this.#row(String(name)), content: this.read(String(name)) }),
    'skills.install': ({ spec }: { spec?: string }) => {
      const text = Object.hasOwn(OFFERED, String(spec)) ? OFFERED[String(spec)] : undefined;
      if (text === undefined) return { success: false, error: `找不到技能 ${spec}` };
      mkdirSync(join(this.#folder, String(spec)), { recursive: true });
      writeFileSync(join(this.#folder, String(spec), SKILL_FILE), text);
      return { success: true };
    },
    'skills.uninstall': ({ name }: { name?: string }) => {
      this.read(String(name));
      rmSync(join(this.#folder, String(name)), { recursive: true });
      return { success: true };
    },
    'skills.set_enabled': ({ name, enabled }: { name?: string; enabled?: boolean }) => {
      this.read(String(name));
      const others = this.#state.read().disabled.filter((other) => other !== name);
      this.#state.write({ disabled: enabled ? others : [...others, String(name)] });
      return { success: true };
    },
  };

  /** Returns the skill's instructions without the front matter. */
  read(name: string): string {
    return this.#text(name)
      .replace(/^---\n.*?\n---\n/s, '')
      .trim();
  }

  /** Lists the usable skills for the system prompt. */
  describe(): string {
    const rows = this.#names()
      .map((name) => this.#row(name))
      .filter(({ enabled, missing }) => enabled && !missing.length);
    return rows.map(({ name, description }) => `Skill ${name}: ${description}`).join('\n');
  }

  #names(): string[] {
    if (!existsSync(this.#folder)) return [];
    return readdirSync(this.#folder).filter((name) => existsSync(join(this.#folder, name, SKILL_FILE)));
  }

  #row(name: string) {
    const text = this.#text(name);
    const field = (key: string) => text.match(new RegExp(`^${key}: *(.+)$`, 'm'))?.[1];
    const requires = field('requires');
    return {
      name,
      description: field('description') ?? '',
      version: field('version'),
      source: Object.hasOwn(OFFERED, name) ? 'marketplace' : 'local',
      enabled: !this.#state.read().disabled.includes(name),
      missing: requires ? [requires] : [],
    };
  }

  #text(name: string): string {
    // The name is untrusted, so accept only installed skills to prevent path traversal.
    if (!this.#names().includes(name)) throw new ZarnError(`没有技能 ${name}`, 'NOT_FOUND');
    return readFileSync(join(this.#folder, name, SKILL_FILE), 'utf8');
  }
}
