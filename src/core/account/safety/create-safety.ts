/*
 * Builds the moderation services around one shared client and ties them to the account's lifetime.
 * An agent action travels from the behavior service to `sendBehavior`, which adds the turn, the
 * question number and, for an install, a description of the staged skill. Both services are linked
 * through the risk control's question counter, which also numbers the behavior requests.
 */
import { type Feature, type Log, formatError } from '#core/base';
import type { TurnRegister } from '#core/turns';
import { buildBehaviorBody } from './behavior-body.ts';
import type { BehaviorEvent } from './behavior-event.ts';
import { BehaviorSecurityService } from './behavior-security.ts';
import { type RiskControlDeps, RiskControlService } from './risk-control.ts';
import { SafetyClient, type SafetyClientDeps } from './safety-client.ts';
import { type SkillInstallFile, buildSkillInstallFileEntry } from './staged-skill.ts';

const BEHAVIOR_TIMEOUT_MS = 3_000;

export interface SafetyDeps extends Omit<RiskControlDeps, 'client' | 'enabled'>, SafetyClientDeps {
  log: Log;
  turns: Pick<TurnRegister, 'of'>;
}

export interface Safety extends Feature {
  /** Moderates questions, answers and files. */
  riskControl: RiskControlService;
  /** Moderates the agent's actions. */
  behaviorSecurity: BehaviorSecurityService;
}

export function createSafety(deps: SafetyDeps): Safety {
  const { account, log } = deps;
  const client = new SafetyClient(deps);
  // Moderation is on unless the variable is "off", ignoring case and surrounding spaces. The flag
  // reaches the risk control but not the behavior service.
  const enabled = process.env.ZARN_RISK_CONTROL?.trim().toLowerCase() !== 'off';
  const riskControl = new RiskControlService({ ...deps, client, enabled });

  const sendBehavior = (event: BehaviorEvent, signal: AbortSignal) => {
    const { eventId: requestId, stage, sessionId } = event;
    const isInstall = stage === 'skill.before_install';
    const interactionId = isInstall ? undefined : deps.turns.of(sessionId).at(-1)?.id;
    // A session without a checked question would give 0, so the number is raised to at least 1.
    const seqNo = Math.max(1, riskControl.currentSeq(sessionId));
    // Read before the request starts, so that the callback can compare it with the account that is
    // current when the body is built.
    const owner = account.getUid();
    const call = { requestId, timeoutMs: BEHAVIOR_TIMEOUT_MS, sessionId, interactionId, signal };
    // Describing the skill can take a while, so the account is compared after that wait. The error
    // makes the behavior service return its failure reply.
    return client.moderateBehavior(event, call, async (auth) => {
      const skillFile = isInstall ? await describeSkill(event, log) : undefined;
      // If the user changed meanwhile, don't send the previous user's event under the new account.
      if (!owner || auth.uid !== owner || account.getUid() !== owner) throw new Error('Behavior user changed');
      return buildBehaviorBody(event, auth, seqNo, skillFile);
    });
  };
  const userId = () => account.getUid();
  const behaviorSecurity = new BehaviorSecurityService({ log, userId, send: sendBehavior });
  return {
    riskControl,
    behaviorSecurity,
    userAreas: [riskControl],
    // `finally` stops the behavior service even if leaving fails.
    dispose: () => riskControl.leave().finally(() => behaviorSecurity.stop()),
  };
}

async function describeSkill({ eventId, skill }: BehaviorEvent, log: Log): Promise<SkillInstallFile | undefined> {
  // A skill that can't be described doesn't cancel the check: the event is still sent, but without
  // a file entry.
  try {
    return await buildSkillInstallFileEntry(skill!.stagedPath);
  } catch (error) {
    const reason = `failure=file_entry_unavailable: ${formatError(error)}`;
    log.warn(`[behavior-security] source=skillInstall req=${eventId} ${reason}`);
    return undefined;
  }
}
