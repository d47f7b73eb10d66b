/*
 * Builds the request body that describes an agent's action to the risk service. The stage of the
 * event decides the shape of the question text: a result after a tool has run, a function call
 * before it, or a call with the skill's file for an installation. That text is itself JSON inside
 * a string field.
 */
import { RISK_BUSINESS_ID } from '#shared/account/protocol';
import type { MarketAuth } from '../market/market-auth.ts';
import { type BehaviorEvent, TEXT_SOURCES } from './behavior-event.ts';
import { buildExtra } from './request-bodies.ts';
import type { SkillInstallFile } from './staged-skill.ts';

/**
 * Counted in characters of the finished JSON text, escapes included. It is applied to skill
 * installations only.
 */
const QUESTION_TEXT_LIMIT = 8_000;

export function buildBehaviorBody(
  event: BehaviorEvent,
  auth: MarketAuth,
  seqNo: number,
  skillFile: SkillInstallFile | undefined,
): object {
  const { stage, sessionId, dialogueContext } = event;
  return {
    action: 'tool',
    businessId: RISK_BUSINESS_ID,
    sessionID: sessionId,
    seqNo: event.seqNo ?? seqNo,
    questionText: questionText(event, skillFile),
    answerText: '',
    language: 'zh-CN',
    textSource: TEXT_SOURCES[stage],
    textStatus: 'complete',
    extra: buildExtra(auth),
    isPelvoAPP: true,
    enableExperiencePlan: true,
    countryCode: 'CN',
    ...(dialogueContext && { dialogueContext }),
    ...(stage === 'tool.after' && { isFinalEqualsLastText: false }),
  };
}

function questionText({ stage, tool }: BehaviorEvent, skillFile: SkillInstallFile | undefined): string {
  if (stage === 'tool.after') {
    // The default of null keeps the payload key in the text, since JSON.stringify drops undefined
    // values.
    const { name: funcName, id: toolCallId, result: payload = null, error } = tool;
    return JSON.stringify({ funcName, toolCallId, payload, ...(error !== undefined && { error }) });
  }
  const { id, name, arguments: args = {} } = tool;
  // A string is passed on as it is. An object such as { command: 'ls' } becomes the text
  // {"command":"ls"}.
  const asText = typeof args === 'string' ? args : JSON.stringify(args);
  const call = { function: { name, arguments: asText }, index: 0, id, type: 'function' };
  return stage === 'skill.before_install' ? skillInstallQuestionText(call, skillFile) : JSON.stringify(call);
}

/** Truncates the skill's description to fit the length limit. */
function skillInstallQuestionText(call: object, skillFile: SkillInstallFile | undefined): string {
  let file = skillFile;
  for (;;) {
    const text = JSON.stringify({ ...call, file: file ? [file] : [] });
    const excess = text.length - QUESTION_TEXT_LIMIT;
    // Once the body is empty or there is no file, nothing is left to shorten and the text is
    // returned at whatever length it has.
    if (excess <= 0 || !file?.body) return text;
    // A plain body whose text has 8,300 characters loses 300 and then fits exactly. With many
    // escapes the excess can exceed the body's length, and the lower bound of 0 then empties the
    // body.
    file = { ...file, body: file.body.slice(0, Math.max(0, file.body.length - excess)) };
  }
}
