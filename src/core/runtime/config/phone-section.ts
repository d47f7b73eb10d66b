/*
 * Keeps the "pelvo" entry under "channels" in the agent's YAML config up to date by editing lines,
 * so that comments and foreign keys survive. The channel is first turned into a map of keys and
 * ready-made YAML values, with secrets given only as environment placeholders. That map is then
 * merged into the existing block, or a new block is added.
 */
import { DOVRIN_PELVO_SECRET_ENV } from '#shared/agent/protocol';
import { findBlockEnd, indentOf, indentUnit, isFlowSection, patchSection } from './sections.ts';

/** The gateway's phone channel config. */
export interface PelvoRuntimeConfig {
  enabled: boolean;
  uid?: string;
  /** URL of the core's phone relay. The channel stays disabled without it. */
  relayUrl?: string;
  fileUploadUrl: string;
}

/** Writes the phone channel config. Idempotent. Throws rather than leaving a credential in the file. */
export function upsertPelvoRuntime(text: string, channel: PelvoRuntimeConfig): string {
  // A mapping in braces has no lines to patch. Without an entry for this channel the text is
  // returned as it is.
  if (isFlowSection(text, 'channels')) {
    if (!/\bpelvo\b/.test(text)) return text;
    throw new Error('config.yaml 的 Pelvo 敏感字段占位符写入失败，拒绝使用明文配置启动');
  }
  const settings = describeChannel(channel);
  return patchSection(text, 'channels', (section = 'channels:\n') => patchChannel(section, settings));
}

/**
 * An empty "uid" or "relayUrl" counts as missing.
 */
export function isPelvoReady({ enabled, uid, relayUrl }: PelvoRuntimeConfig): boolean {
  return enabled && Boolean(uid && relayUrl);
}

/**
 * The order of the map is the order in which missing keys are appended. The URLs are quoted as
 * JSON, which is also valid YAML.
 */
function describeChannel(channel: PelvoRuntimeConfig): Map<string, string> {
  const isReady = isPelvoReady(channel);
  return new Map([
    ['enabled', String(isReady)],
    ['mode', 'pelvo_channel'],
    ['send_file_allowed', 'true'],
    ['enable_streaming', 'true'],
    ...Object.entries(DOVRIN_PELVO_SECRET_ENV).map(([key, name]): [string, string] => [key, `\${${name}}`]),
    ['ws_url1', isReady ? JSON.stringify(channel.relayUrl) : ''],
    ['file_upload_url', JSON.stringify(channel.fileUploadUrl)],
  ]);
}

function patchChannel(section: string, settings: Map<string, string>): string {
  const lines = section.split('\n');
  const unit = indentUnit(section);
  // Exactly one indentation unit is required, so a deeper key of the same name is not taken for
  // the channel.
  const header = lines.findIndex((line) => new RegExp(`^${unit}(["']?)pelvo\\1[ \\t]*:`).test(line));
  if (header === -1) {
    const added = [`${unit}pelvo:`, ...patchKeys([], unit.repeat(2), settings)];
    return [...lines.slice(0, 1), ...added, ...lines.slice(1)].join('\n');
  }
  const end = findBlockEnd(lines, header);
  const body = lines.slice(header + 1, end);
  const first = body.find((line) => /^\s*[^\s#]/.test(line));
  const indent = first === undefined ? unit.repeat(2) : first.slice(0, indentOf(first));
  // A value behind the colon, as in "pelvo: {}", can't be followed by nested keys, so the line is
  // reduced to the bare key. A comment there may stay.
  const head = /:[ \t]*(?:#.*)?\r?$/.test(lines[header]!) ? lines[header]! : `${unit}pelvo:`;
  return [...lines.slice(0, header), head, ...patchKeys(body, indent, settings), ...lines.slice(end)].join('\n');
}

/** Updates existing keys in place, appends missing ones and preserves all other lines. */
function patchKeys(body: string[], indent: string, settings: Map<string, string>): string[] {
  const missing = new Map(settings);
  const patched: string[] = [];
  let isReplaced = false;
  for (const line of body) {
    const key = line.startsWith(indent) ? /^(["']?)([\w-]+)\1[ \t]*:/.exec(line.slice(indent.length))?.[2] : undefined;
    // Lines without a key at this depth keep the state of the key above them.
    if (key) isReplaced = settings.has(key);
    // Continuation lines of a replaced value are dropped with it.
    const isValue = isReplaced && (key !== undefined || indentOf(line) > indent.length);
    if (!isValue) patched.push(line);
    else if (key && missing.has(key)) {
      // Each setting is used up once written, so a second line with the same key finds nothing
      // left and is dropped.
      patched.push(renderKey(indent, key, missing.get(key)!) + (line.endsWith('\r') ? '\r' : ''));
      missing.delete(key);
    }
  }
  // New keys go before trailing blank lines, which keep separating the block from the next one.
  const last = patched.findLastIndex((line) => line.trim() !== '') + 1;
  patched.splice(last, 0, ...[...missing].map(([key, value]) => renderKey(indent, key, value)));
  return patched;
}

function renderKey(indent: string, key: string, value: string): string {
  return `${indent}${key}: ${value}`;
}
