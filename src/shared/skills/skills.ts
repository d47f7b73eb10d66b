/** A skill that is installed in the agent. */
export interface SkillRecord {
  /** The name of its folder. For a market skill, that is its slug. */
  id: string;
  /** The agent knows the skill by this name, which its author has chosen. */
  name: string;
  /** The `id`, if it differs from the name. */
  slug?: string;
  description: string;
  source: 'builtin' | 'market' | 'local';
  /** The connector that brought the skill. Its `source` is "local". */
  connectorId?: string;
  enabled: boolean;
  /** All of its requirements are met. */
  ready: boolean;
  /** The model may invoke it without being asked. */
  modelVisible: boolean;
  userInvocable: boolean;
  commandVisible: boolean;
  /** Requirements that this computer doesn't meet. */
  missing?: string[];
  version?: string;
  icon?: string;
  /** Only on records that the window builds from a market item. */
  author?: string;
}

export interface SkillDetail extends SkillRecord {
  /** The prompt that the agent receives when it uses the skill. */
  instructions?: string;
}

export interface MarketSkillInstallInput {
  slug: string;
  name: string;
  packUrl: string;
  /** Sent together with `signaturePubKey` or not at all. */
  signature?: string;
  signaturePubKey?: string;
}

export interface LocalSkillInstallResult {
  slug: string;
  name: string;
  description: string;
  /** It has replaced the user's own skill of the same name. */
  isUpdate: boolean;
  /** The skill that it has replaced was different, and was moved to the trash or, if the user agreed, deleted for good. */
  isOldTrashed: boolean;
}

/** How the installation of the packages that a skill needs has ended. */
export interface SkillDepsState {
  status: 'installing' | 'ok' | 'failed';
  /** For the log: it holds the package manager's own words. */
  error?: string;
  updatedAt?: string;
}

/** Times are ISO timestamps. */
export interface SkillUpdateState {
  /** Whether updates are checked automatically. */
  enabled: boolean;
  checking: boolean;
  lastCheckedAt?: string;
  /** One entry for each replacement of a skill since the user signed in. */
  updated: { slug: string; name: string; at: string; reason: string }[];
  /** The latest failure of each skill that still waits for its update. */
  failed: { slug: string; name: string; error: string; at: string }[];
  /** The slugs of skills that aren't updated because the user has changed them. */
  adapted: string[];
  /** How many updates wait for the end of a task. */
  postponed: number;
}
