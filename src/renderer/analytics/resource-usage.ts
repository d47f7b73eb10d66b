/*
 * Reports the use of experts, skills and connectors from two sources: calls passed to
 * `reportCommonCall`, and the resource calls found in chat and team tool events. Both share the
 * skill names that the user gave in a conversation, so a skill already reported as the user's is
 * not reported again when the agent calls it in that turn. A terminal chat event clears those
 * names. A second record, kept per run, holds the resources handled so far, because one resource
 * can come up in several tool events. Skill and connector details are looked up asynchronously
 * before the event is sent.
 */
import type { ZarnApi } from '#shared/bridge/contract';
import { isTerminalEvent, type ResourceCall } from '#shared/chat/events';
import { CONNECTOR_RUNTIME_SPECS } from '#shared/connectors/catalog';
import { connectorOwnsSkill } from '#shared/connectors/runtime-spec';
import type { ExpertRecord } from '#shared/skills/experts';
import type { SkillRecord } from '#shared/skills/skills';
import { createConnectorLookup, normalizeIdentity } from './connector-lookup.ts';
import { ORVASH_PAGE, type Track } from './vocabulary.ts';

/**
 * Bounds the memory of a long session: adding the 201st run drops the first one.
 */
const REPORTED_RUNS_MAX = 200;

type SkillSource = 'user' | 'model';

export type CommonCall =
  | { type: 'expert'; expert?: Pick<ExpertRecord, 'id' | 'displayName' | 'description'> }
  | { type: 'skill'; names: string[]; source?: SkillSource; conversationId?: string };

interface ToolResources {
  channel: 'chat' | 'team';
  conversationId: string;
  runId?: string;
  toolCallId?: string;
  resourceCalls?: ResourceCall[];
}

export interface ResourceUsageDeps {
  track: Track;
  listSkills(): Promise<SkillRecord[]>;
  listConnectors: ZarnApi['connectors']['definitions'];
  onStream: ZarnApi['chat']['onStream'];
  onTeamEvent: ZarnApi['experts']['onTeamEvent'];
}

/**
 * Empty identities are dropped, since they would make two nameless resources look equal.
 */
const identities = (...names: (string | undefined)[]) => names.map(normalizeIdentity).filter(Boolean);
const identitiesOf = (skill: SkillRecord | undefined) => identities(skill?.id, skill?.slug, skill?.name);

function isConnectorSkillName(name: string): boolean {
  const identity = normalizeIdentity(name);
  const builtIn = [...CONNECTOR_RUNTIME_SPECS.values()];
  // The prefix also covers connectors that are not among the built-in specs.
  return identity.startsWith('connector-') || builtIn.some((spec) => connectorOwnsSkill(spec, identity));
}

function findSkill(skills: SkillRecord[], name: string): SkillRecord | undefined {
  return skills.find((skill) => identitiesOf(skill).includes(normalizeIdentity(name)));
}

/** Reports which experts, skills and connectors are used. */
export function createResourceUsage({ track, listSkills, listConnectors, onStream, onTeamEvent }: ResourceUsageDeps) {
  const findConnector = createConnectorLookup(listConnectors);
  /** The skills that the user named in each conversation's current turn. */
  const sendSkillNamesByConversation = new Map<string, Set<string>>();
  const reportedResourceRuns = new Map<string, Set<string>>();

  const emit = (fields: object) => track('commonCall', ORVASH_PAGE.chat, fields);
  // A failed listing must not lose the event, which can still be built from the names in the call.
  const installedSkills = () => listSkills().catch(() => []);

  function reportCommonCall(call: CommonCall): void {
    if (call.type === 'expert') {
      const { expert } = call;
      if (expert) emit({ type: 'expert', text: expert.displayName, cid: expert.id, ext_info: expert.description });
      return;
    }
    const { source = 'user', conversationId } = call;
    // `[' a ', 'a', '']` becomes `['a']`, so a skill named twice is reported once and blank names
    // are not reported.
    const names = [...new Set(call.names.map((name) => name.trim()).filter(Boolean))];
    if (names.length === 0) return;
    // This very object is stored for the conversation and later extended by
    // `emitSkillCommonCalls`; storing a copy would miss the names added then.
    const named = new Set(identities(...names));
    if (source === 'user' && conversationId) {
      // Deferred: a queued message is sent while the end of the previous turn is handled, which clears the names.
      queueMicrotask(() => sendSkillNamesByConversation.set(conversationId, named));
    }
    void emitSkillCommonCalls(names, source, named);
  }

  /** Adds the skills' other names to `named`, since the agent may call a skill by any of them. */
  async function emitSkillCommonCalls(names: string[], source: SkillSource, named: Set<string>): Promise<void> {
    const skills = await installedSkills();
    for (const text of names) {
      const skill = findSkill(skills, text);
      for (const identity of identitiesOf(skill)) named.add(identity);
      emit({ type: 'skill', text, cid: skill?.id || skill?.slug || '', ext_info: skill?.description ?? '', source });
    }
  }

  function reportResourceCalls({ channel, conversationId, runId, toolCallId, resourceCalls }: ToolResources): void {
    if (!conversationId || !resourceCalls?.length) return;
    // The channel keeps equal ids of chat and team apart. Without a `runId`, the tool call stands
    // for the run, so repeats are recognised just within that call.
    const runKey = `${channel}:${conversationId}:${runId || toolCallId || ''}`;
    const reported = reportedResourceRuns.get(runKey) ?? new Set();
    reportedResourceRuns.set(runKey, reported);
    for (const call of resourceCalls) {
      const type = normalizeIdentity(call.resourceType);
      const keys = identities(call.resourceId, call.resourceName);
      if (type !== 'skill' && type !== 'connector') continue;
      // One shared key makes a repeat: after a call with both an id and a name, a later one that
      // has just the same id is skipped.
      if (keys.length === 0 || keys.some((key) => reported.has(key))) continue;
      // Recorded before the user's names are checked, so a skill left out because the user named
      // it stays left out for this run, even after the names are cleared.
      for (const key of keys) reported.add(key);
      const named = sendSkillNamesByConversation.get(conversationId);
      if (type === 'connector') void emitConnectorResourceCall(call);
      else if (!keys.some((key) => named?.has(key))) void emitSkillResourceCall(call);
    }
    // A map keeps the order of first insertion, and setting a known key again doesn't move it.
    // This is therefore the run seen first, not the one that has been idle longest.
    const [oldest] = reportedResourceRuns.keys();
    if (reportedResourceRuns.size > REPORTED_RUNS_MAX) reportedResourceRuns.delete(oldest!);
  }

  async function emitSkillResourceCall({ resourceId, resourceName }: ResourceCall): Promise<void> {
    const skills = await installedSkills();
    // The name is tried when no installed skill has the id among its identities.
    const skill = findSkill(skills, resourceId) ?? findSkill(skills, resourceName);
    const text = resourceName.trim() || skill?.name;
    // A skill that belongs to a connector is not reported as a skill. The installed skill's own
    // names are checked too, since those in the call may not show that it belongs to one.
    if (!text || [resourceId, resourceName, ...identitiesOf(skill)].some(isConnectorSkillName)) return;
    const cid = resourceId.trim() || skill?.id || skill?.slug || '';
    emit({ type: 'skill', text, cid, ext_info: skill?.description ?? '', source: 'model' });
  }

  async function emitConnectorResourceCall(call: ResourceCall): Promise<void> {
    const connector = await findConnector(call);
    const id = call.resourceId.trim();
    // The listed name is preferred to the one in the call, and the id is the last resort when both
    // are blank.
    const text = connector?.name || call.resourceName.trim() || id;
    emit({ type: 'connector', text, cid: id || connector?.id || '', ext_info: connector?.description ?? '' });
  }

  /** Follows the agent's tool calls until the returned function is called. */
  function initResourceUsageTracking(): () => void {
    const stopChat = onStream((event) => {
      if (event.type === 'tool') reportResourceCalls({ ...event, channel: 'chat' });
      else if (isTerminalEvent(event)) sendSkillNamesByConversation.delete(event.conversationId);
    });
    const stopTeam = onTeamEvent((event) => {
      if (event.kind === 'member-tool') reportResourceCalls({ ...event, channel: 'team' });
    });
    return () => {
      stopChat();
      stopTeam();
    };
  }

  return { reportCommonCall, initResourceUsageTracking };
}
