import { parseDocument } from 'yaml';
import { type Fields, idOf, isFields } from '#shared/lib/fields';

export interface SkillFrontmatter {
  name: string;
  description: string;
}

/** Returns null unless the front matter has both fields. */
export function parseSkillFrontmatter(content: string): SkillFrontmatter | null {
  const { name, description } = readFrontmatter(content);
  return name && description ? { name, description } : null;
}

export function readFrontmatter(content: string): Partial<SkillFrontmatter> {
  const block = /^\s*---\r?\n(.*?)\r?\n---/s.exec(content)?.[1] ?? '';
  const fields = parseYaml(block);
  const read = (key: string) => (fields ? idOf(fields[key]) : readLine(block, key));
  return { name: read('name'), description: read('description') };
}

function parseYaml(block: string): Fields | undefined {
  try {
    // The failsafe schema keeps "007" and "true" as text.
    const document = parseDocument(block, { schema: 'failsafe' });
    const value: unknown = document.errors.length === 0 && document.toJS();
    return isFields(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** Hand-written front matter is often not valid YAML, for example because a description contains ": ". */
function readLine(block: string, key: string): string | undefined {
  const line = new RegExp(`^${key}:\\s*(.*)`, 'm').exec(block)?.[1];
  return line?.trim().replace(/^['"]|['"]$/g, '');
}
