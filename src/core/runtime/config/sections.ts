/**
 * Edits the agent's "config.yaml" as text: its comments, its order and everything that the agent or the user
 * wrote there have to survive, which no parse and print would give.
 */

interface Section {
  start: number;
  end: number;
}

/** A top-level key with its block, up to the next top-level key. */
function findTopLevelSection(text: string, header: RegExp): Section | undefined {
  const found = header.exec(text);
  if (!found) return undefined;
  const bodyStart = found.index + found[0].length;
  const next = /^[A-Za-z_]\w*:/m.exec(text.slice(bodyStart));
  return { start: found.index, end: next ? bodyStart + next.index : text.length };
}

/** The text of a section written as a block; undefined without one. */
export function readSection(text: string, name: string): string | undefined {
  const section = findTopLevelSection(text, blockHeader(name));
  return section && text.slice(section.start, section.end);
}

/**
 * Puts what `patch` makes of a section in its place; without a section it makes a new one. A section that is written
 * in another way counts as none and is replaced: a second key of its name would make the whole file unreadable.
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

/** What one level of a section is indented by: two blanks, unless someone has written the file anew by hand. */
export function indentUnit(section: string): string {
  return /^([ \t]+)[^\s#]/m.exec(section)?.[1] ?? '  ';
}

/** Written in braces on the key's line, with something in it: text edits can't tell what. */
export function isFlowSection(text: string, name: string): boolean {
  return new RegExp(`^(["']?)${name}\\1[ \\t]*:[ \\t]*\\{[ \\t]*[^}\\s]`, 'm').test(text);
}

/** Where the lines under a key or a list item end. The items of a key's list may stand as far left as the key. */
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
