/*
 * Manages skills as folders that each hold a SKILL.md with YAML front matter and instructions.
 * Every request lists the folders and parses the files again, then combines them with the stored
 * list of disabled names, so changes on disk show up without a restart. That row list is the basis
 * for the app's methods, for the lookup by name and for the system prompt's text.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parse } from 'yaml';
import { AGENT_SKILLS_DIR, DISABLED_SKILLS_FILE } from '#shared/agent/agent-files';
import { ZarnError } from '#shared/lib/errors';
import { type Fields, fieldsOf, idOf, textOf } from '#shared/lib/fields';
import { StateFile } from './state-file.ts';

/**
 * Matches only at the start of the text, and the lazy group ends at the first closing "---", so a
 * rule further down in the instructions stays part of them. Accepts both kinds of line endings.
 */
const FRONT_MATTER = /^---\r?\n(.*?)\r?\n---\r?\n/s;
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

/** Installed skills, one folder each. The desktop app adds, removes and disables them. */
export class Skills {
  readonly #folder: string;
  readonly #state: StateFile<{ disabled: string[] }>;

  constructor(workspace: string) {
    this.#folder = join(workspace, AGENT_SKILLS_DIR);
    this.#state = new StateFile(join(workspace, DISABLED_SKILLS_FILE), { disabled: [] });
  }

  readonly methods = {
    'skills.list': () => ({ skills: this.#rows() }),
    'skills.get': ({ name }: { name?: string }) => ({ ...this.#find(String(name)), content: this.read(String(name)) }),
    'skills.install': ({ spec }: { spec?: string }) => {
      // An own-property check, because a plain lookup of "constructor" would find an inherited
      // member. It also means that only the fixed names above become folder names. Installing
      // again overwrites SKILL.md.
      const text = Object.hasOwn(OFFERED, String(spec)) ? OFFERED[String(spec)] : undefined;
      if (text === undefined) return { success: false, error: `找不到技能 ${spec}` };
      mkdirSync(join(this.#folder, String(spec)), { recursive: true });
      writeFileSync(join(this.#folder, String(spec), SKILL_FILE), text);
      return { success: true };
    },
  };

  /** Returns the skill's instructions and the folder that holds its other files. */
  read(name: string): string {
    const { slug } = this.#find(name);
    return `${this.#text(slug).replace(FRONT_MATTER, '').trim()}\n\nSkill folder: ${join(this.#folder, slug)}`;
  }

  /** Lists the usable skills for the system prompt. */
  describe(): string {
    const lines = this.#rows()
      .filter(({ model_visible }) => model_visible)
      .map(({ name, description }) => `Skill ${name}: ${description}`);
    // Added even when no skill is usable, so the result is never empty.
    const rule =
      'If a message starts with "/skill NAME" or lists "skillNames", read those skills with use_skill first.';
    return [...lines, rule].join('\n');
  }

  #rows() {
    const { disabled } = this.#state.read();
    const slugs = existsSync(this.#folder) ? readdirSync(this.#folder) : [];
    return slugs
      .filter((slug) => !slug.startsWith('.') && existsSync(join(this.#folder, slug, SKILL_FILE)))
      .map((slug) => {
        const fields = readFrontMatter(this.#text(slug));
        // The name in the front matter may differ from the folder name. Paths must therefore use
        // `slug`, while the disabled list holds `name`.
        const name = idOf(fields.name) ?? slug;
        const requires = textOf(fields.requires);
        const enabled = !disabled.includes(name);
        // Nothing here checks whether a requirement is met: naming one is enough to make the skill
        // ineligible. With `requires: spreadsheet`, `missing_requirements` is ["spreadsheet"] and
        // the skill is hidden from the model even while enabled.
        return {
          name,
          slug,
          description: textOf(fields.description) ?? '',
          version: idOf(fields.version),
          icon: textOf(fields.icon),
          source: Object.hasOwn(OFFERED, slug) ? 'marketplace' : 'local',
          enabled,
          missing_requirements: requires ? [requires] : [],
          eligible: !requires,
          model_visible: enabled && !requires,
          user_invocable: true,
          command_visible: enabled && !requires,
        };
      });
  }

  /** The name is untrusted, so it is looked up and never joined to a path. */
  #find(name: string) {
    // Accepts either the name or the folder name; if several rows match, the first one listed
    // wins.
    const row = this.#rows().find((candidate) => candidate.name === name || candidate.slug === name);
    if (!row) throw new ZarnError(`没有技能 ${name}`, 'NOT_FOUND');
    return row;
  }

  #text(slug: string): string {
    return readFileSync(join(this.#folder, slug, SKILL_FILE), 'utf8');
  }
}

function readFrontMatter(text: string): Fields {
  try {
    return fieldsOf(parse(FRONT_MATTER.exec(text)?.[1] ?? ''));
  } catch {
    // Invalid YAML counts as no fields, so one malformed skill doesn't make the whole list fail.
    return {};
  }
}
