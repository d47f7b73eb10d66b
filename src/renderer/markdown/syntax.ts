import MarkdownIt, { type StateBlock, type StateInline, type Token } from 'markdown-it';
import cjkFriendly from 'markdown-it-cjk-friendly';
import { mathSyntax } from './math-syntax.ts';
import { withClosedMarks } from './unfinished-marks.ts';

export interface LinkDefinition {
  href: string;
  title?: string;
}

/** The parser's environment: its options and its output other than tokens. */
export interface MarkdownEnv {
  /** Link reference definitions by label. */
  definitions?: Record<string, LinkDefinition>;
  references?: Record<string, LinkDefinition>;
  /** Whether the text is still streaming. */
  isGrowing?: boolean;
}

export const markdown = new MarkdownIt({ breaks: true, linkify: true }).use(cjkFriendly).use(mathSyntax);

// Chinese text may follow a bare URL without a space, so the URL ends at the first non-ASCII character.
const ADDRESS = /^\/\/(?:[!#-&*-;=?-Z_a-z~]|\([!#-&*-;=?-Z_a-z~]*\))+(?<![.,;:!?*_~])/;
markdown.linkify.add('http:', { validate: ADDRESS }).add('//', null).add('ftp:', null);
markdown.linkify.set({ fuzzyLink: false, fuzzyEmail: false, fuzzyIP: false });

// Definitions usually arrive at the end of an answer, long after the references to them were parsed. So reference links
// stay unresolved here and look up their URL at render time.
markdown.core.ruler.after('block', 'definitions', ({ env }: { env: MarkdownEnv }) => {
  env.definitions = env.references ?? {};
  delete env.references;
});
markdown.core.ruler.before('inline', 'growing_words', ({ env, tokens }: { env: MarkdownEnv; tokens: Token[] }) => {
  const last = tokens.findLast(({ nesting }) => nesting >= 0);
  if (env.isGrowing && last?.type === 'inline') last.content = withClosedMarks(last.content);
});
markdown.inline.ruler.after('link', 'reference_link', readReferenceLink);
markdown.block.ruler.before('reference', 'footnote', readFootnote);

export const TASK_BOX = /^\[([ xX])\]\s/;

function readReferenceLink(state: StateInline, silent: boolean): boolean {
  const { src, pos, posMax, md } = state;
  if (src[pos] !== '[' || (pos === 0 && TASK_BOX.test(src))) return false;
  const end = md.helpers.parseLinkLabel(state, pos, true);
  if (end < 0) return false;
  const text = src.slice(pos + 1, end);
  const name = /^\[([^[\]]*)\]/.exec(src.slice(end + 1, posMax));
  const label = name?.[1] || text;
  if (!label.trim()) return false;
  if (!silent) {
    const open = state.push('reference_open', 'a', 1);
    open.meta = { label: md.utils.normalizeReference(label) };
    open.content = name?.[0] ?? '';
    state.pos = pos + 1;
    state.posMax = end;
    md.inline.tokenize(state);
    state.push('reference_close', 'a', -1);
  }
  state.pos = end + 1 + (name?.[0].length ?? 0);
  state.posMax = posMax;
  return true;
}

/** Without this rule, `[^1]: words` would be parsed as a link definition and disappear. */
function readFootnote(state: StateBlock, line: number, _endLine: number, silent: boolean): boolean {
  const text = state.src.slice(state.bMarks[line]! + state.tShift[line]!, state.eMarks[line]);
  const note = /^(\[\^[^\]\s]+\]):\s*(.+)/.exec(text);
  if (silent || !note) return false;
  const map: [number, number] = [line, line + 1];
  state.line = line + 1;
  Object.assign(state.push('paragraph_open', 'p', 1), { map });
  Object.assign(state.push('inline', '', 0), { content: `${note[1]} ${note[2]}`, map, children: [] });
  state.push('paragraph_close', 'p', -1);
  return true;
}
