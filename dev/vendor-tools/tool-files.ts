import { appendFileSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DEV_SITES_DOMAIN } from '#shared/connectors/dev-sites';

export const VENDOR_SITE = `https://vendor.${DEV_SITES_DOMAIN}`;

export const FACES = [
  'dingtalk',
  'lark',
  'wecom',
  'github',
  'cli',
  'two-step',
  'api-key',
  'bridge',
  'remote',
  'sdk',
] as const;
export type Face = (typeof FACES)[number];

/** The one key that the faces "api-key" and "bridge" accept. */
export const VENDOR_KEY = 'vendor-demo-key';
export const GITHUB_TOKEN_PREFIX = 'github-demo-';

export interface ToolState {
  signedIn?: boolean;
  /** Lark only: its app has been created. */
  configured?: boolean;
  /** The user's choice on the consent page, until a sign-in takes it. */
  decision?: string;
  /** A choice that stands for every sign-in. */
  consent?: 'allow' | 'deny';
  fault?: 'logout-fails' | 'doctor-fails';
}

/** What a vendor tool keeps on the machine. The tool, its consent page and tests share it. */
export class ToolFiles {
  readonly #dir: string;

  constructor(root: string, face: Face) {
    this.#dir = join(root, face);
  }

  get state(): ToolState {
    return JSON.parse(this.#read('state.json') || '{}') as ToolState;
  }

  /** The argument list of every run. */
  get calls(): string[][] {
    return this.#read('calls.jsonl')
      .split('\n')
      .filter(Boolean)
      .map((line) => JSON.parse(line) as string[]);
  }

  update(change: ToolState): void {
    const temporary = join(this.#dir, `${process.pid}.tmp`);
    mkdirSync(this.#dir, { recursive: true });
    writeFileSync(temporary, JSON.stringify({ ...this.state, ...change }));
    renameSync(temporary, join(this.#dir, 'state.json'));
  }

  record(args: string[]): void {
    mkdirSync(this.#dir, { recursive: true });
    appendFileSync(join(this.#dir, 'calls.jsonl'), `${JSON.stringify(args)}\n`);
  }

  #read(name: string): string {
    return existsSync(join(this.#dir, name)) ? readFileSync(join(this.#dir, name), 'utf8') : '';
  }
}
