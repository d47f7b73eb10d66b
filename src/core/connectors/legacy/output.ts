import { type Fields, fieldsOf, isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { stripAnsi } from '../cli-output.ts';
import type { CommandResult } from './runner.ts';

const TAIL_LENGTH = 200;

/** Returns the whole output if it is a JSON object or list, and otherwise its last line that is an object. */
export function parseLastJson(output: string): Fields | unknown[] | undefined {
  const whole = parseJson(output.trim());
  if (isFields(whole) || Array.isArray(whole)) return whole;
  for (const line of output.split('\n').reverse()) {
    const text = line.trim();
    const value = text.startsWith('{') ? parseJson(text) : undefined;
    if (isFields(value)) return value;
  }
  return undefined;
}

export function getJsonPath(value: unknown, path: string): unknown {
  return path.split('.').reduce((member, name) => (Object(member) as Fields)[name], value);
}

export function lastJsonFields({ stdout }: CommandResult): Fields {
  return fieldsOf(parseLastJson(stdout));
}

/** A suffix for an error message that quotes the end of a failed run's output. */
export function errorTail({ stdout, stderr }: CommandResult): string {
  const tail = (stripAnsi(stderr).trim() || stripAnsi(stdout).trim()).slice(-TAIL_LENGTH);
  return tail && `：${tail}`;
}

/** An address ends at a blank, a quote, a bracket, or any character that isn't printable ASCII. */
export function matchFirstHttpUrl(text: string): string | undefined {
  return /https?:\/\/[\w\-.~:/?#@!$&*+,;=%]+/.exec(stripAnsi(text))?.[0];
}
