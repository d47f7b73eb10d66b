/*
 * Turns raw model answers into titles, name lists and polished text. Models often wrap the wanted
 * part in tags, code fences, quotes, numbering or a preamble, so the parsers look for the expected
 * form first and fall back to looser ones. Titles and names that end up empty raise a `bad-output`
 * error, while an empty polish is returned for the caller to judge.
 */
import { cutToWidth } from '#shared/lib/cut-text';
import { parseJson } from '#shared/lib/json';
import { AuxError } from './errors.ts';
import { POLISH_DELIMITER, TITLE_DELIMITER } from './prompts.ts';

const TITLE_MAX_CHARS = 24;
const SUGGEST_TITLE_MAX_CHARS = 24;
const CRON_NAME_MAX_CHARS = 20;
const MAX_SUGGESTIONS = 3;
const SCHEDULE_WORDS = ['每天', '每日', '每周', '每月', '每年', '每小时', '每隔', '每晚', '工作日', '定时', '定期'];
/**
 * Matches a line that only announces the result and ends in a colon, such as `以下是润色后的文字：`.
 */
const POLISH_HEADING = /^\s*\S{0,40}润色(?:后|结果|内容)\S{0,10}[:：]\s*$/;

export function parseTitle(answer: string): string {
  // Missing tags fall back to the whole answer. Empty tags don't, because `??` keeps an empty
  // string, and so they end in the error below.
  const title = cleanName(stripFence(between(answer, TITLE_DELIMITER) ?? answer));
  if (!title) throw new AuxError('bad-output', '标题输出为空');
  const start = cutToWidth(title, TITLE_MAX_CHARS);
  return start === title ? title : `${start}…`;
}

export function parseTitleSuggestions(answer: string): string[] {
  return firstSuggestions(parseNames(answer, SUGGEST_TITLE_MAX_CHARS), '建议标题解析为空');
}

export function parseCronNames(answer: string): string[] {
  // The prompt forbids times in names, but a model may ignore that, so such names are dropped
  // before the first three are taken.
  const isTimeless = (name: string) => !SCHEDULE_WORDS.some((word) => name.includes(word));
  return firstSuggestions(parseNames(answer, CRON_NAME_MAX_CHARS).filter(isTimeless), '任务名建议解析为空');
}

export function extractPolishedText(answer: string): string {
  const tagged = between(answer, POLISH_DELIMITER);
  if (tagged) return tagged.trim();
  // Empty tags are an empty result, not text for the composer.
  const lines = answer.replace(POLISH_DELIMITER.open + POLISH_DELIMITER.close, '').split(/\r?\n/);
  const heading = lines.findLastIndex((line) => POLISH_HEADING.test(line));
  return lines
    .slice(heading + 1)
    .join('\n')
    .trim();
}

/**
 * Tries a JSON array, then a JSON string, then plain lines. The order matters: `"甲；乙"` in quotes
 * is one item, while the bare text `甲；乙` is split into two. For `1. 甲`, `2、乙` and `3` on separate
 * lines, the numbering is removed and the lone number dropped.
 */
export function parseStringList(answer: string): string[] {
  const text = stripFence(answer);
  const value = parseJson(text);
  const isText = (item: unknown): item is string => typeof item === 'string' && item.trim() !== '';
  if (Array.isArray(value)) return value.filter(isText);
  if (isText(value)) return [value];
  return text
    .split(/[\r\n;；]+/)
    .map((piece) => piece.replace(/^\s*\d+[.、)]\s*/, '').trim())
    .filter((piece) => !/^\d*$/.test(piece));
}

function stripPairedQuoteMarks(text: string): string {
  const trimmed = text.trim();
  // Removes one outer pair, whose marks need not match. `“《甲》与《乙》”` loses its quotes here and its
  // inner marks below, leaving `甲与乙`.
  const inner = /^[“”"‘’《<].*[“”"‘’》>]$/s.test(trimmed) ? trimmed.slice(1, -1).trim() : trimmed;
  return inner.replace(/[《》]/g, '');
}

function cleanName(text: string): string {
  return stripPairedQuoteMarks(text).replace(/\s+/g, ' ').trim();
}

function parseNames(answer: string, maxChars: number): string[] {
  // Cleaned before cutting, so that quotes and extra spaces don't use up the width. An empty name
  // becomes an empty list, which `flatMap` drops.
  return parseStringList(answer).flatMap((item) => cutToWidth(cleanName(item), maxChars) || []);
}

function firstSuggestions(names: string[], emptyMessage: string): string[] {
  if (names.length === 0) throw new AuxError('bad-output', emptyMessage);
  return names.slice(0, MAX_SUGGESTIONS);
}

/**
 * Undefined if either tag is missing, and an empty string if nothing stands between them. Callers
 * rely on the difference.
 */
function between(text: string, { open, close }: { open: string; close: string }): string | undefined {
  const start = text.indexOf(open);
  const end = start < 0 ? -1 : text.indexOf(close, start + open.length);
  return end < 0 ? undefined : text.slice(start + open.length, end);
}

/**
 * Keeps the inside of the first fenced block, without its language line, and discards text around
 * it. An unfenced answer is just trimmed.
 */
function stripFence(text: string): string {
  return (/```(?:[\w-]*\r?\n)?(.*?)```/s.exec(text)?.[1] ?? text).trim();
}
