/** A skill that is installed in the agent. */
export interface SkillRecord {
  /** Its name, by which the agent knows it. */
  id: string;
  name: string;
  /** Its name in the market, when that is another one. */
  slug?: string;
  description: string;
  source: 'builtin' | 'market' | 'local';
  /** The user has not switched it off. */
  enabled: boolean;
  /** Nothing is missing that it needs. */
  ready: boolean;
  /** The model may choose it by itself. */
  modelVisible: boolean;
  userInvocable: boolean;
  commandVisible: boolean;
  /** What it needs and the computer lacks. */
  missing?: string[];
  version?: string;
  icon?: string;
}

export interface SkillDetail extends SkillRecord {
  /** What the agent is told when it uses the skill. */
  instructions?: string;
}
