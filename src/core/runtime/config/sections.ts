/**
 * Edits the agent's "config.yaml" as text, because parsing and serializing would lose comments, key order and
 * formatting written by the agent or the user.
 */

interface Section {
  start: number;
  end: number;
}

/** Finds a top-level key and its block, which ends at the next top-level key. */
function findTopLevelSection(text: string, header: RegExp): Section | undefined {
  const found = header.exec(text);
  if (!found) return undefined;
  const bodyStart = found.index + found[0].length;
  const next = /^[A-Za-z_]\w*:/m.exec(text.slice(bodyStart));
  return { start: found.index, end: next ? bodyStart + next.index : text.length };
}

/** Returns the text of a block-style section, or undefined if there is none. */
export function readSection(text: string, name: string): string | undefined {
  const section = findTopLevelSection(text, blockHeader(name));
  return section && text.slice(section.start, section.end);
}

/**
 * Replaces a section with the result of `patch`, or appends it if missing. A section that is not in block style is
 * treated as missing and overwritten, because a duplicate key would make the whole file invalid.
 */
export function patchSection(text: string, name: string, patch: (section: string | undefined) => string): string {
  const section = findTopLevelSection(text, blockHeader(name));
  if (section)
    return text.slice(0, section.start) + patch(text.slice(section.start, section.end)) + text.slice(section.end);
  const unusual = findTopLevelSection(text, new RegExp(`^(["']?)${name}\\1[ \\t]*:`, 'm'));
  if (unusual) return text.slice(0, unusual.start) + patch(undefined) + text.slice(unusual.end);
  const before = text.trimEnd();
  return before ? `${before}\n\n${patch(undefined)}` : patch(undefined);
}

/** Returns the section's indentation unit: two spaces, unless the file was reindented by hand. */
export function indentUnit(section: string): string {
  return /^([ \t]+)[^\s#]/m.exec(section)?.[1] ?? '  ';
}

/** Whether the section is a non-empty flow mapping (`key: {…}`), which can't be edited safely as text. */
export function isFlowSection(text: string, name: string): boolean {
  return new RegExp(`^(["']?)${name}\\1[ \\t]*:[ \\t]*\\{[ \\t]*[^}\\s]`, 'm').test(text);
}

/**
 * Returns the end index of the block under a key or list item. List items may be at the same indentation as their key.
 */
export function findBlockEnd(lines: readonly string[], header: number): number {
  const depth = indentOf(lines[header]!);
  const holdsList = !isItem(lines[header]!);
  const length = lines
    .slice(header + 1)
    .findIndex(
      (line) => isContent(line) && indentOf(line) <= depth && !(holdsList && indentOf(line) === depth && isItem(line)),
    );
  return length === -1 ? lines.length : header + 1 + length;
}

function blockHeader(name: string): RegExp {
  return new RegExp(`^(["']?)${name}\\1[ \\t]*:[ \\t]*(?:#.*)?$`, 'm');
}

function isItem(line: string): boolean {
  return /^[ \t]*-(?:\s|$)/.test(line);
}

function isContent(line: string): boolean {
  return /^\s*[^\s#]/.test(line);
}

export function indentOf(line: string): number {
  return line.length - line.trimStart().length;
}
