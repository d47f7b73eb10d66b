/*
 * Lists, looks up and installs skills through requests to the agent, and turns its loosely shaped
 * rows into skill records. All rows pass through `mapSkillRow`, which picks an identity, fills in
 * defaults and decides where a skill comes from. Lookup and installation both fall back on the
 * full list when the direct answer isn't enough.
 */
import { type Fields, idOf, itemsOf, textOf, textsOf } from '#shared/lib/fields';
import type { SkillDetail, SkillRecord } from '#shared/skills/skills';
import type { SkillsFacet } from '../contract.ts';
import { FrameworkError } from '../errors.ts';
import type { AgentRequest } from './link/client.ts';

const INSTALL_TIMEOUT_MS = 120_000;

/** Manages the agent's installed skills. */
export class AgentSkills implements SkillsFacet {
  readonly #request: AgentRequest;
  /**
   * Called anew for each listing. Without it, the source of a skill is decided from its row alone.
   */
  readonly #builtinSlugs: (() => Promise<ReadonlySet<string>>) | undefined;

  constructor(request: AgentRequest, builtinSlugs?: () => Promise<ReadonlySet<string>>) {
    this.#builtinSlugs = builtinSlugs;
    this.#request = request;
  }

  /** Rejects if the agent doesn't answer. An empty list means that there are no skills. */
  async list(): Promise<SkillRecord[]> {
    const { skills } = await this.#request('skills.list');
    const builtinSlugs = await this.#builtinSlugs?.();
    // Rows that can't be named are dropped, so the list may be shorter than the agent's answer.
    return itemsOf(skills).flatMap((row) => mapSkillRow(row, { builtinSlugs }) ?? []);
  }

  async getDetail(idOrSlug: string): Promise<SkillDetail> {
    // A failed request counts as an empty row, which leads to the search in the list below. If the
    // list fails too, that error reaches the caller.
    const row = await this.#request('skills.get', { name: idOrSlug }).catch((): Fields => ({}));
    const detail = textOf(row.name) && mapSkillRow(row, { builtinSlugs: await this.#builtinSlugs?.() });
    if (detail) {
      const instructions = textOf(row.content);
      return { ...detail, ...(instructions && { instructions }) };
    }
    const listed = (await this.list()).find(({ id, slug }) => id === idOrSlug || slug === idOrSlug);
    if (!listed) throw new FrameworkError(`技能不存在: ${idOrSlug}`, 'SKILL_NOT_FOUND');
    return listed;
  }

  async install(slug: string): Promise<SkillRecord> {
    assertSkillOpSuccess(await this.#request('skills.install', { spec: slug }, INSTALL_TIMEOUT_MS), '安装技能失败');
    // The installation has already succeeded here, so a failed listing must not make it look
    // failed.
    const listed = await this.list().catch(() => []);
    const installed = listed.find((skill) => [skill.id, skill.name, skill.slug].includes(slug));
    // When the list doesn't show the skill, the record is built from the slug alone: source
    // `market`, an empty description and enabled by default.
    return installed ?? mapSkillRow({ name: slug, source: 'market' })!;
  }
}

/** Returns undefined for a row without a name. */
export function mapSkillRow(
  row: Fields,
  { builtinSlugs }: { builtinSlugs?: ReadonlySet<string> } = {},
): SkillRecord | undefined {
  // The first usable value serves as both id and name. A row with title `PDF` and slug `pdf` gets
  // the id `PDF` and keeps `pdf` as its slug, while a slug equal to the name is left out.
  const name = [row.name, row.title, row.slug, row.id].map(idOf).find(Boolean);
  if (!name) return undefined;
  const slug = textOf(row.slug);
  // An array in `missing` wins even when it is empty; `missing_requirements` counts only without
  // one. A single entry makes the skill not ready, whatever `eligible` says.
  const missing = textsOf(Array.isArray(row.missing) ? row.missing : row.missing_requirements);
  const version = idOf(row.version);
  const icon = textOf(row.icon);
  return {
    id: name,
    name,
    ...(slug && slug !== name && { slug }),
    description: textOf(row.description) ?? '',
    source: builtinSlugs?.has(slug ?? name) || builtinSlugs?.has(name) ? 'builtin' : sourceOf(row),
    enabled: row.enabled !== false,
    ready: missing.length === 0 && row.eligible !== false,
    modelVisible: row.model_visible !== false,
    userInvocable: row.user_invocable !== false,
    commandVisible: row.command_visible !== false,
    ...(missing.length > 0 && { missing }),
    ...(version && { version }),
    ...(icon && { icon }),
  };
}

/**
 * A true `is_builtin` outweighs the source, so a row that also says `market` is still `builtin`.
 * An unknown or absent source becomes `local`.
 */
function sourceOf({ is_builtin, source }: Fields): SkillRecord['source'] {
  if (is_builtin === true || source === 'builtin' || source === 'bundled') return 'builtin';
  return source === 'market' || source === 'marketplace' ? 'market' : 'local';
}

/** Throws unless the response explicitly reports success. */
function assertSkillOpSuccess({ success, ok, error, message }: Fields, failure: string): void {
  if (success === true || ok === true) return;
  // The agent's own words come first, `error` before `message`, and the caller's text is used only
  // when both are absent.
  throw new FrameworkError(textOf(error) ?? textOf(message) ?? failure, 'RPC_FAILED');
}
