import { isScalar, parseDocument, stringify } from 'yaml';
import { type Fields, idOf, isFields } from '#shared/lib/fields';

/** Where a skill that was renamed, such as "report-2", keeps the name that its author gave it. */
const GIVEN_NAME = 'original-name';
const BLOCK = /^\s*---\r?\n(.*?)\r?\n---[^\n]*\n?/s;
/** It begins the file, and both of its marks have a line of their own. */
const STRICT_BLOCK = /^---\r?\n.*?\r?\n---\r?\n/s;
/** Further lines of an entry are indented, or belong to a list. */
const ENTRY_START = /\r?\n(?=[^\s#-])/;

export interface SkillFrontmatter {
  name: string;
  /** The name without the number that was added to it. */
  givenName: string;
  description: string;
}

/** Returns null unless the front matter has a name and a description. */
export function parseSkillFrontmatter(content: string): SkillFrontmatter | null {
  const { name, givenName = name, description } = readFrontmatter(content);
  return name && givenName && description ? { name, givenName, description } : null;
}

export function readFrontmatter(content: string): Partial<SkillFrontmatter> {
  const block = readableBlock(BLOCK.exec(content)?.[1] ?? '');
  const fields = parseYaml(block);
  const read = (key: string) => (fields ? idOf(fields[key]) : readLine(block, key));
  const name = read('name');
  const givenName = read(GIVEN_NAME);
  const isNumbered = givenName && name?.startsWith(givenName) && /^-\d+$/.test(name.slice(givenName.length));
  return { name, givenName: isNumbered ? givenName : name, description: read('description') };
}

/**
 * Returns the text with a front matter that any reader understands, and with this name. Hand-written front matter is
 * often not valid YAML, and then the agent wouldn't know the skill's name, nor what it is for. The rest of the author's
 * text stays as it is.
 */
export function withReadableFrontmatter(content: string, name: string): string {
  const written = readFrontmatter(content);
  const [whole = '', block = ''] = BLOCK.exec(content) ?? [];
  if (name === written.name && STRICT_BLOCK.test(content) && parseYaml(block)) return content;

  const changes = name === written.name ? {} : { name, [GIVEN_NAME]: written.givenName };
  let text = readableBlock(block);
  for (const [key, value] of Object.entries(changes)) text = withField(text, key, value);
  // Lines can't be mended or added everywhere, such as in a block that is indented.
  if (!parseYaml(text)) {
    text = stringify({ name, description: written.description, ...changes }, { lineWidth: 0 }).trimEnd();
  }
  return `---\n${text}\n---\n${content.slice(whole.length)}`;
}

/** Quotes the entries that aren't valid, such as "argument-hint: [file] [options]". */
function readableBlock(block: string): string {
  if (parseYaml(block)) return block;
  return block
    .split(ENTRY_START)
    .map((entry) => (parseYaml(entry) ? entry : quote(entry)))
    .join('\n');
}

function quote(entry: string): string {
  const [, key, value, comment = ''] = /^([^\s:]+):(.*?)(\n#.*)?$/s.exec(entry) ?? [];
  return key ? `${key}: ${JSON.stringify(unquoted(value!))}${comment}` : entry.replace(/^(?=[^#])/gm, '# ');
}

function withField(block: string, key: string, value: string | undefined): string {
  const field = parseDocument(block).get(key, true);
  const text = stringify(value, { lineWidth: 0 }).trimEnd();
  if (!isScalar(field) || !field.range) return `${block}\n${key}: ${text}`;
  const [start, end] = field.range;
  return block.slice(0, start) + text + block.slice(end).replace(/^(?=[^\r\n])/, '\n');
}

/** Returns undefined for what isn't valid, and for a name or description such as "[a]", which YAML takes for a list. */
function parseYaml(block: string): Fields | undefined {
  try {
    // The failsafe schema keeps "007" and "true" as text.
    const document = parseDocument(block, { schema: 'failsafe' });
    const value: unknown = document.errors.length === 0 && document.toJS();
    const isList = (field: unknown) => Array.isArray(field) || isFields(field);
    return isFields(value) && !isList(value.name) && !isList(value.description) ? value : undefined;
  } catch {
    return undefined;
  }
}

function readLine(block: string, key: string): string | undefined {
  const line = new RegExp(`^${key}:\\s*(.*)`, 'm').exec(block)?.[1];
  return line && unquoted(line);
}

function unquoted(text: string): string {
  return text.trim().replace(/^(['"])(.*)\1$/s, '$2');
}
