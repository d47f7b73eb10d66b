/*
 * Turns loosely typed agent output about expert plans into typed values, and gives undefined when
 * a rule is broken. Data enters in two ways. Tool records go through parseExpertToolResult, which
 * unwraps the raw output once and hands it to four parsers that look for different statuses, so at
 * most one of them finds a result. Plan data attached to a question enters through the two
 * parseAskUser functions, which share the display parser. No state is kept between calls.
 */
import { defined, type Fields, fieldsOf, isFields, itemsOf, textOf } from '#shared/lib/fields';
import type {
  DynamicExpertTeamSnapshot,
  ExpertHandoff,
  ExpertNoPlan,
  ExpertNoPlanDecision,
  ExpertPlan,
  ExpertPlanDisplay,
  ExpertSource,
  ExpertToolOutcome,
  PlannedExpert,
} from '#shared/skills/expert-plans';
import { parseHistoryToolInput } from '../records/records.ts';
import { expertAvatar } from './experts.ts';

/** Parses expert planning results. A partly invalid result is dropped, because a partial plan would look complete. */

/** The tool the agent uses to find experts. */
export const EXPERT_PLANNING_TOOL = 'dadezedu_plan_experts';

/**
 * Upper limit on the rows of a plan, inclusive: seven rows pass, and eight reject the whole plan
 * instead of being cut.
 */
const PLAN_MEMBERS = 7;
/**
 * A longer summary is left out, but its expert stays in the plan.
 */
const SUMMARY_CHARACTERS = 80;

/**
 * The one reading of `now` stamps whichever result is found, and a caller can pass a fixed time.
 * Records of other tools give an empty outcome.
 */
export function parseExpertToolResult(toolName: string, record: Fields, now = Date.now()): ExpertToolOutcome {
  if (toolName !== EXPERT_PLANNING_TOOL) return {};
  const output = fieldsOf(parseHistoryToolInput(extractToolRawOutput(record)));
  return defined<ExpertToolOutcome>({
    dynamicExpertTeam: parseDynamicExpertTeamSnapshot(output, now),
    expertHandoff: parseExpertHandoff(output, now),
    expertHandoffFailedPlanId: parseExpertHandoffFailedPlanId(output),
    expertNoPlanDecision: parseExpertNoPlanDecision(output),
  });
}

/**
 * The first place that has the key wins, even if its value is null, so the order of the places
 * decides when several carry a raw_output.
 */
function extractToolRawOutput(record: Fields): unknown {
  const payload = fieldsOf(record.payload);
  const places = [record, payload, fieldsOf(record.tool_result), fieldsOf(payload.tool_result)];
  return places.find((place) => 'raw_output' in place)?.raw_output;
}

/**
 * All or nothing: a bad node or edge rejects the whole graph. Bad entries are first filtered out,
 * and the counts are then compared with the input to notice the loss.
 */
function parseDynamicExpertTeamSnapshot(output: Fields, now: number): DynamicExpertTeamSnapshot | undefined {
  const graph = fieldsOf(fieldsOf(output.planned_graph).graph);
  // An absent missing_inputs counts as an empty list, but null or another non-list fails the
  // isComplete check below.
  const { status, missing_inputs: missing = [] } = fieldsOf(graph.metadata);
  const isReady = output.success === true && output.status === 'ready' && status === 'ready';
  const isComplete = Array.isArray(missing) && missing.length === 0;
  const planId = textOf(graph.id);
  if (!isReady || !isComplete || !planId || graph.type !== 'planned_graph' || graph.directed !== true) return undefined;

  const ids = Object.keys(fieldsOf(graph.nodes));
  const nodes = ids.flatMap((id) => parsePlannedExpert(id, output, fieldsOf(graph.nodes)) ?? []);
  // One comparison catches invalid nodes and shared agents alike. With three ids, a node without a
  // binding leaves two types, and so do two nodes bound to the same type; 2 is not 3, so the graph
  // is rejected.
  const areDistinct = new Set(nodes.map((node) => node.subagentType)).size === ids.length;
  if (ids.length === 0 || !areDistinct || !Array.isArray(graph.edges)) return undefined;

  const isNode = (id: unknown): id is string => typeof id === 'string' && ids.includes(id);
  const edges = itemsOf(graph.edges).flatMap(({ source, target, relation }) =>
    isNode(source) && isNode(target) && relation === 'can_feed' ? [{ source, target }] : [],
  );
  // An empty edge list is valid, because 0 equals 0: the experts then simply don't feed each
  // other.
  return edges.length === graph.edges.length ? { planId, nodes, edges, composedAt: now } : undefined;
}

/**
 * Joins three maps by node id. The node and its binding are required, while the asset only adds a
 * source and an avatar.
 */
function parsePlannedExpert(id: string, output: Fields, nodes: Fields): PlannedExpert | undefined {
  const node = fieldsOf(nodes[id]);
  const subagentType = textOf(fieldsOf(output.bindings)[id]);
  if (!id.trim() || !subagentType || Object.keys(node).length === 0) return undefined;
  const asset = fieldsOf(fieldsOf(output.expert_assets)[id]);
  const source = expertSource(asset.source);
  // The avatar is spread only together with a known source. Passing true lets a file path through
  // for a cached expert as well as for a local one.
  return {
    id,
    label: textOf(node.label) ?? id,
    subagentType,
    ...(typeof node.task === 'string' && { task: node.task }),
    ...(typeof node.description === 'string' && { description: node.description }),
    ...(source && { source, ...expertAvatar(asset.avatar, true) }),
  };
}

function parseExpertHandoff({ success, status, plan_id, expert }: Fields, now: number): ExpertHandoff | undefined {
  const planId = textOf(plan_id);
  const known = identifyExpert(expert);
  if (success !== true || status !== 'handed_off' || !planId || !known) return undefined;
  return { planId, expert: known, handedOffAt: now };
}

/**
 * `success` has to be exactly false, so an output without the flag isn't reported as a failed
 * handoff.
 */
function parseExpertHandoffFailedPlanId({ success, status, plan_id }: Fields): string | undefined {
  return success === false && status === 'handoff_failed' ? textOf(plan_id) : undefined;
}

function parseExpertNoPlanDecision(output: Fields): ExpertNoPlanDecision | undefined {
  const { success, status, decision } = output;
  const confirmationId = textOf(output.confirmation_id);
  if (success !== true || status !== 'no_plan' || !confirmationId) return undefined;
  return decision === 'continue' || decision === 'summon' ? { confirmationId, decision } : undefined;
}

/**
 * Rejects the plan if a row can't be identified, but drops a long summary or an untitled display
 * without rejecting it.
 */
export function parseAskUserExpertPlan(value: unknown): ExpertPlan | undefined {
  const { plan_id, candidate_count, members: rows, display: shown } = fieldsOf(value);
  const planId = textOf(plan_id);
  if (!planId || !Array.isArray(rows) || rows.length === 0 || rows.length > PLAN_MEMBERS) return undefined;
  const members = itemsOf(rows).flatMap((row) => {
    const expert = identifyExpert(row);
    const summary = textOf(row.summary);
    // Spreading counts code points, so an emoji stored as two UTF-16 units counts once.
    const isShort = summary && [...summary].length <= SUMMARY_CHARACTERS;
    return expert ? [{ ...expert, ...(isShort && { summary }) }] : [];
  });
  // Compared with the input rows, so it catches dropped rows as well as repeats: ids a, b, b give
  // a size of 2 for 3 rows.
  const areDistinct = new Set(members.map(({ id }) => id)).size === rows.length;
  // The members are part of the candidates, so three members out of two candidates is a
  // contradiction.
  if (!areDistinct || !isCount(candidate_count) || candidate_count < rows.length) return undefined;
  const display = parseAskUserExpertDisplay(shown);
  return { planId, candidateCount: candidate_count, members, ...(display && { display }) };
}

export function parseAskUserExpertNoPlan(value: unknown): ExpertNoPlan | undefined {
  const { confirmation_id, candidate_count, display: shown } = fieldsOf(value);
  const confirmationId = textOf(confirmation_id);
  if (!confirmationId || !isCount(candidate_count)) return undefined;
  const display = parseAskUserExpertDisplay(shown);
  return { confirmationId, candidateCount: candidate_count, ...(display && { display }) };
}

/**
 * The title is required. Without it the other texts are dropped too, and the callers leave
 * `display` out.
 */
function parseAskUserExpertDisplay(value: unknown): ExpertPlanDisplay | undefined {
  if (!isFields(value)) return undefined;
  const title = textOf(value.title);
  const description = textOf(value.description);
  const candidateHint = textOf(value.candidate_hint);
  const feedbackPlaceholder = textOf(value.feedback_placeholder);
  if (!title) return undefined;
  return {
    title,
    ...(description && { description }),
    ...(candidateHint && { candidateHint }),
    ...(feedbackPlaceholder && { feedbackPlaceholder }),
  };
}

/**
 * Shared by handoffs and plan rows. Unlike for planned experts, the avatar text is passed on
 * without a check for a URL or a path.
 */
function identifyExpert(value: unknown): ExpertHandoff['expert'] | undefined {
  const row = fieldsOf(value);
  const id = textOf(row.id);
  const name = textOf(row.name);
  const source = expertSource(row.source);
  const avatar = textOf(row.avatar);
  return id && name && source ? { id, name, source, ...(avatar && { avatar }) } : undefined;
}

function expertSource(value: unknown): ExpertSource | undefined {
  return value === 'local' || value === 'cache' ? value : undefined;
}

/**
 * Number.isInteger is false for anything but a number, so the cast is reached only with one. Zero
 * passes; '3' and 2.5 don't.
 */
function isCount(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 0;
}
