/*
 * Keeps expert packages as folders in the workspace and reads experts from them. `install`
 * downloads a zip, checks and unpacks it in memory, writes it to a staging folder and then swaps
 * that in for the old package. `find` reads the files anew on each call, so there is no cache to
 * refresh after an install.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { unzipSync } from 'fflate';
import { AGENT_EXPERTS_DIR } from '#shared/agent/agent-files';
import { ZarnError } from '#shared/lib/errors';
import { type Fields, fieldsOf, textOf, textsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { fetchPackage, type RepositoryAddress } from './expert-repository.ts';
import { renameWhenFree } from './rename.ts';

const MANIFEST = 'manifest.json';
/**
 * Ids become folder names, so they hold no slash and can't start with a dot, which rules out `..`
 * and the staging folders.
 */
const SAFE_ID = /^[A-Za-z0-9][\w.-]*$/;
const MAX_UNPACKED_BYTES = 50 * 1024 * 1024;

export interface Persona {
  id: string;
  name: string;
  description: string;
  /** Its part of the system prompt. */
  prompt: string;
}

export interface Expert extends Persona {
  type: 'agent' | 'team';
  /** Relative to the package. */
  avatar?: string;
  /** Includes the leader. Empty for a single expert. */
  members: Persona[];
}

/** The installed expert packages, one folder each. */
export class ExpertPackages {
  readonly #folder: string;
  readonly #repository: RepositoryAddress;

  constructor(workspace: string, repository: RepositoryAddress) {
    this.#folder = join(workspace, AGENT_EXPERTS_DIR);
    this.#repository = repository;
  }

  /**
   * `find` returns undefined for staging folders and for folders without a manifest, and `flatMap`
   * leaves those out.
   */
  list(): Expert[] {
    return existsSync(this.#folder) ? readdirSync(this.#folder).flatMap((id) => this.find(id) ?? []) : [];
  }

  find(id: string | undefined): Expert | undefined {
    if (!id || !SAFE_ID.test(id) || !existsSync(join(this.#folder, id, MANIFEST))) return undefined;
    const folder = join(this.#folder, id);
    const { agents, metadata } = readManifest(folder);
    const members = textsOf(agents)
      .filter((member) => SAFE_ID.test(member))
      .map((member) => readPersona(join(folder, 'agents', member), member));
    // It takes two members to make a team; a package that lists one is still a single agent,
    // though `members` holds that one.
    const type = members.length > 1 ? 'team' : 'agent';
    return { ...readPersona(folder, id), type, avatar: textOf(fieldsOf(metadata).avatar), members };
  }

  /** Fetches the package from the repository and replaces the installed one. */
  async install(id: string): Promise<Expert> {
    if (!SAFE_ID.test(id)) throw new ZarnError(`没有专家 ${id}`, 'EXPERT_NOT_FOUND');
    // Download and unpacking finish before anything on disk changes, so a failure in either leaves
    // the installed package in place.
    const files = unpack(await fetchPackage(this.#repository, id));
    // The leading dot fails `SAFE_ID`, so `list` never shows a half-written package. A leftover of
    // an interrupted install is removed first.
    const stage = join(this.#folder, `.${id}`);
    rmSync(stage, { recursive: true, force: true });
    for (const [path, data] of files) {
      mkdirSync(dirname(join(stage, path)), { recursive: true });
      writeFileSync(join(stage, path), data);
    }
    // The old folder has to go first, because a folder can't be renamed onto one that has content.
    rmSync(join(this.#folder, id), { recursive: true, force: true });
    renameWhenFree(stage, join(this.#folder, id));
    // Not undefined, since the id has passed `SAFE_ID` and `unpack` insists on a manifest.
    return this.find(id)!;
  }
}

function unpack(zip: Buffer): [string, Uint8Array][] {
  let size = 0;
  try {
    const files = unzipSync(zip, {
      // Runs for each entry before it is decompressed, and throwing stops the whole unpacking. The
      // limit applies to the sum of the declared sizes. Names with a leading slash, a backslash, a
      // colon or a `..` segment are refused: `a/../b` fails, `a..b` passes.
      filter({ name, originalSize }) {
        size += originalSize;
        if (size > MAX_UNPACKED_BYTES || /^\/|[\\:]|(^|\/)\.\.(\/|$)/.test(name)) throw new Error('Unsafe entry');
        // Folder entries are skipped because `install` creates the parent folders of each file.
        return !name.endsWith('/');
      },
    });
    if (files[MANIFEST]) return Object.entries(files);
  } catch {
    // Reported below, like a missing manifest.
  }
  throw new ZarnError('专家包内容非法', 'EXPERT_INVALID_PACKAGE');
}

function readPersona(folder: string, id: string): Persona {
  const manifest = readManifest(folder);
  // Fields of `agentCard` win over those at the top level of the manifest.
  const card = { ...manifest, ...fieldsOf(manifest.agentCard) };
  return {
    id,
    name: textOf(card.name) ?? id,
    description: textOf(card.description) ?? '',
    prompt: readText(join(folder, 'PERSONA.md')),
  };
}

function readManifest(folder: string): Fields {
  return fieldsOf(parseJson(readText(join(folder, MANIFEST))));
}

function readText(path: string): string {
  return existsSync(path) ? readFileSync(path, 'utf8') : '';
}
