/*
 * Defines the events an agent's runtime reports and checks them before use. An unknown value
 * passes through one validator, which returns the same object or throws, so later code can rely on
 * the type. The stage drives the rest: it limits the permitted modes, decides whether skill
 * details are required and selects the source name used in requests and logs. The log helpers turn
 * free text from an event into a single line.
 */
import { isFields } from '#shared/lib/fields';

/** An action the agent has performed or is about to perform, as reported by its runtime. */
export interface BehaviorEvent {
  version: 1;
  eventId: string;
  /** "report" only notifies, "authorize" asks before acting, and "inspect" checks a result. */
  mode: 'report' | 'authorize' | 'inspect';
  stage: 'tool.before' | 'tool.after' | 'skill.before_install';
  sessionId: string;
  seqNo?: number;
  /**
   * The arguments, result and error are not checked by the validator, so code that uses them must
   * cope with any value.
   */
  tool: { id: string; name: string; arguments?: unknown; result?: unknown; error?: unknown };
  skill?: { name: string; source: string; stagedPath: string; destination?: string };
  dialogueContext?: { text: string; response: string }[];
}

/**
 * Keyed by unknown so that an unchecked stage can be looked up. A stage that is not listed yields
 * no modes, and the event is rejected.
 */
const MODES_BY_STAGE = new Map<unknown, BehaviorEvent['mode'][]>([
  ['tool.before', ['report', 'authorize']],
  ['tool.after', ['report', 'inspect']],
  ['skill.before_install', ['report', 'authorize']],
]);

export const TEXT_SOURCES = {
  'tool.before': 'toolInput',
  'tool.after': 'toolOutput',
  'skill.before_install': 'skillInstall',
} as const satisfies Record<BehaviorEvent['stage'], string>;

/** Returns the event unchanged, or throws if it is invalid. */
export function parseBehaviorEvent(value: unknown): BehaviorEvent {
  if (!isBehaviorEvent(value)) throw new Error('Invalid behavior event');
  return value;
}

function isBehaviorEvent(value: unknown): value is BehaviorEvent {
  if (!isFields(value) || !isFields(value.tool)) return false;
  const { version, eventId, mode, stage, sessionId, seqNo, tool, skill, dialogueContext } = value;
  // Ids of tools may be empty, but tool names and session ids may not. A sequence number, if
  // present, must be a whole number from 1 upwards, and the event id is limited to 160 characters
  // from a small alphabet, which lets it appear in the log as it is.
  return (
    version === 1 &&
    isText(eventId) &&
    /^[A-Za-z0-9_-]{1,160}$/.test(eventId) &&
    (MODES_BY_STAGE.get(stage) ?? []).some((allowed) => allowed === mode) &&
    isText(sessionId) &&
    sessionId !== '' &&
    (seqNo === undefined || (Number.isSafeInteger(seqNo) && Number(seqNo) >= 1)) &&
    isText(tool.id) &&
    isText(tool.name) &&
    tool.name !== '' &&
    (stage !== 'skill.before_install' || hasTexts(skill, 'name', 'source', 'stagedPath')) &&
    (dialogueContext === undefined ||
      (Array.isArray(dialogueContext) && dialogueContext.every((entry) => hasTexts(entry, 'text', 'response'))))
  );
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function hasTexts(value: unknown, ...names: string[]): boolean {
  // Empty strings count as texts. Only missing values and other types fail.
  return isFields(value) && names.every((name) => isText(value[name]));
}

/**
 * The event id, mode and stage have a restricted form after validation and are written directly.
 * The names and the other ids are arbitrary text and are formatted first.
 */
export function behaviorLogTag({ stage, eventId, mode, tool, sessionId }: BehaviorEvent): string {
  const names = `tool=${behaviorLogValue(tool.name)} toolCallId=${behaviorLogValue(tool.id)}`;
  return (
    `[behavior-security] source=${TEXT_SOURCES[stage]} req=${eventId} mode=${mode} ${names} ` +
    `session=${behaviorLogValue(sessionId)}`
  );
}

const MAX_LOGGED_TEXT = 256;

/** Formats an untrusted value for the log, on a single line. */
export function behaviorLogValue(value: unknown): string {
  if (value === undefined) return 'missing';
  if (value === null) return 'null';
  if (typeof value === 'number' || typeof value === 'boolean') return String(value);
  if (typeof value !== 'string') return Array.isArray(value) ? 'invalid_array' : `invalid_${typeof value}`;
  // Shortened before quoting, so the result can exceed 256 characters by the ellipsis, the quotes
  // and any escapes.
  const text = value.length > MAX_LOGGED_TEXT ? `${value.slice(0, MAX_LOGGED_TEXT)}…` : value;
  // JSON.stringify escapes line feeds but leaves U+2028 and U+2029 as they are, and some viewers
  // break lines at these.
  return JSON.stringify(text).replaceAll('\u2028', '\\u2028').replaceAll('\u2029', '\\u2029');
}
