/** A skill that is installed in the agent. */
export interface SkillRecord {
  /** The name that the agent uses for the skill. */
  id: string;
  name: string;
  /** The name in the market, if different. */
  slug?: string;
  description: string;
  source: 'builtin' | 'market' | 'local';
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
}

export interface SkillDetail extends SkillRecord {
  /** The prompt that the agent receives when it uses the skill. */
  instructions?: string;
}
