/*
 * Turns what the Feishu tool printed into a failure code, an identity or a sign-in address,
 * without running anything. Failures are searched for in the JSON objects of both streams and,
 * unless the exit code is 0, in the raw stderr. The setup check builds on the failure code, so a
 * change in the order of the failure tests affects it as well.
 */
import { type Fields, fieldsOf, isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { connectorJsonDocuments } from '../../cli-output.ts';
import type { CommandResult } from '../runner.ts';

export type LarkFailure =
  | 'AUTH_POLICY_DENIED'
  | 'CREDENTIAL_STORE_FAILED'
  | 'AUTH_EXPIRED'
  | 'AUTH_CANCELLED'
  | 'APP_CONFIGURATION_REQUIRED'
  | 'AUTH_INCOMPLETE';

/** Only objects count, because the tool's progress lines begin with a bracket. */
function feishuCliDocuments(text: string): Fields[] {
  return connectorJsonDocuments(text, '{').map(fieldsOf);
}

/**
 * Stdout comes first, so the last document, which feishuNeedsSetup reads, is from stderr if that
 * holds one.
 */
function documentsOf({ stdout, stderr }: CommandResult): Fields[] {
  return [...feishuCliDocuments(stdout), ...feishuCliDocuments(stderr)];
}

/** Returns the most specific reason for which a run failed, if it did. */
export function feishuCliFailure(result: CommandResult): LarkFailure | undefined {
  const documents = documentsOf(result);
  const errors = documents.map(({ error }) => error).filter(isFields);
  const messages = [
    ...errors.map(({ message }) => message),
    ...documents.filter(({ event }) => event === 'authorization_failed').map(({ error }) => error),
    ...documents.filter(({ tokenStatus }) => tokenStatus === 'error').map(({ message }) => message),
  ];
  // Raw stderr counts only if the exit code isn't 0, and null qualifies. With code 0, "user denied
  // nothing" is ignored. The filter drops `false` and messages that aren't strings, and the line
  // breaks keep a pattern from matching across two messages.
  const text = [...messages, result.code !== 0 && result.stderr].filter((part) => typeof part === 'string').join('\n');

  // The first matching test decides, so the tests run from the most specific reason to the least.
  if (
    errors.some(({ type, code }) => type === 'policy' || code === 21001) ||
    /policy_denied|security policy|data security|access control policy|安全策略/i.test(text)
  ) {
    return 'AUTH_POLICY_DENIED';
  }
  if (
    errors.some(({ type, subtype }) => type === 'internal' && subtype === 'storage') ||
    /keychain.*(?:failed|error)|DPAPI|Crypt(?:Unp|P)rotectData/i.test(text)
  ) {
    return 'CREDENTIAL_STORE_FAILED';
  }
  if (/expired_token|device.*(?:expired|过期)/i.test(text)) return 'AUTH_EXPIRED';
  if (/access_denied|user.*(?:cancel|denied)|用户.*(?:取消|拒绝)/i.test(text)) return 'AUTH_CANCELLED';
  // Comes after the text tests, so a config error whose message contains "expired_token" is
  // reported as AUTH_EXPIRED.
  if (errors.some(({ type }) => type === 'config')) return 'APP_CONFIGURATION_REQUIRED';
  // Counts missing messages too: {"tokenStatus":"error"} adds one undefined entry, which is enough
  // for AUTH_INCOMPLETE. A failed run with nothing but unfamiliar stderr gives undefined, so
  // callers have to look at the exit code as well.
  return messages.length > 0 ? 'AUTH_INCOMPLETE' : undefined;
}

/** Whether the run failed only because no app has been created yet. */
export function feishuNeedsSetup(result: CommandResult): boolean {
  if (result.code === 0 || feishuCliFailure(result) !== 'APP_CONFIGURATION_REQUIRED') return false;
  const { type, subtype, message } = fieldsOf(documentsOf(result).at(-1)?.error);
  return type === 'config' && subtype === 'not_configured' && message === 'not configured';
}

/** A tool that was killed has no identity. One with an app but no user may report it with any exit code. */
export function feishuWhoami({ code, stdout }: CommandResult): Fields | undefined {
  if (code === null) return undefined;
  return feishuCliDocuments(stdout).findLast((document) => 'appId' in document || 'identity' in document);
}

export function extractLarkDeviceAuthUrl(stdout: string): string | undefined {
  for (const line of stdout.split('\n')) {
    // Only spares the parsing of unrelated lines. The `event` field decides below.
    if (!line.includes('device_authorization')) continue;
    const document = fieldsOf(parseJson(line.trim()));
    // In the OAuth device flow the complete address already contains the user's code, so nobody
    // has to type it.
    const url = document.verification_uri_complete ?? document.verification_uri;
    if (document.event === 'device_authorization' && typeof url === 'string' && url.startsWith('http')) return url;
  }
  return undefined;
}
