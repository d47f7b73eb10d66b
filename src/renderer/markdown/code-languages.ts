import { fileNameFromPath } from '#shared/files/preview-paths';

const MAX_HIGHLIGHTED_LENGTH = 60_000;

/** The fence names and file extensions of each highlighted language. */
const NAMES = {
  bat: ['bat', 'batch', 'cmd'],
  c: ['c', 'h', 'objc'],
  cpp: ['cpp', 'cc', 'cxx', 'c++', 'hpp', 'hh'],
  csharp: ['csharp', 'cs', 'c#'],
  css: ['css', 'scss', 'less'],
  dart: ['dart'],
  diff: ['diff', 'patch'],
  dockerfile: ['dockerfile', 'docker'],
  go: ['go', 'golang'],
  graphql: ['graphql', 'gql'],
  html: ['html', 'htm', 'vue', 'svelte'],
  ini: ['ini', 'cfg', 'conf', 'env', 'properties'],
  java: ['java', 'gradle'],
  javascript: ['javascript', 'js', 'jsx', 'mjs', 'cjs', 'node'],
  json: ['json', 'jsonc', 'json5', 'jsonl'],
  kotlin: ['kotlin', 'kt', 'kts'],
  lua: ['lua'],
  make: ['make', 'makefile', 'mk'],
  markdown: ['markdown', 'md'],
  php: ['php'],
  powershell: ['powershell', 'ps1', 'psm1', 'ps', 'pwsh'],
  proto: ['proto', 'protobuf'],
  python: ['python', 'py', 'pyi', 'python3'],
  r: ['r'],
  ruby: ['ruby', 'rb'],
  rust: ['rust', 'rs'],
  scala: ['scala'],
  shellscript: ['shellscript', 'bash', 'sh', 'shell', 'zsh', 'console'],
  sql: ['sql', 'mysql', 'postgresql', 'sqlite'],
  swift: ['swift'],
  toml: ['toml'],
  tsx: ['typescript', 'ts', 'tsx', 'mts', 'cts'],
  xml: ['xml', 'svg', 'xsl'],
  yaml: ['yaml', 'yml'],
};

export type CodeLanguage = keyof typeof NAMES;

const EXTENSIONS = new Map(
  Object.entries(NAMES).flatMap(([language, names]) => names.map((name) => [name, language as CodeLanguage])),
);

const SPECIAL_FILES = new Map<string, CodeLanguage>([
  ['dockerfile', 'dockerfile'],
  ['makefile', 'make'],
  ['gemfile', 'ruby'],
  ['rakefile', 'ruby'],
  ['.bashrc', 'shellscript'],
  ['.zshrc', 'shellscript'],
  ['.profile', 'shellscript'],
]);

const INTERPRETERS: [RegExp, CodeLanguage][] = [
  [/\bpython[\d.]*\b/, 'python'],
  [/\b(?:node|deno|bun)\b/, 'javascript'],
  [/\b(?:bash|zsh|sh|dash|ksh)\b/, 'shellscript'],
  [/\bruby\b/, 'ruby'],
  [/\bphp\b/, 'php'],
  [/\b(?:pwsh|powershell)\b/, 'powershell'],
];

/** Returns the language name of a fence's info string, in lower case. */
export function fenceLanguage(fenceInfo: string): string {
  const [name = ''] = fenceInfo.trim().split(/[\s{,]/, 1);
  return name.toLowerCase();
}

interface LanguageHints {
  code: string;
  path?: string;
  /** The language that a Markdown fence names, or its class, such as "language-js". */
  markdownClass?: string;
}

/** Returns undefined for an unknown or unsupported language. */
export function resolveCodeLanguage({ code, path = '', markdownClass = '' }: LanguageHints): CodeLanguage | undefined {
  return (
    languageFromPath(path) ??
    languageFromMarkdownClass(markdownClass) ??
    (fileNameFromPath(path).includes('.') ? undefined : languageFromShebang(code))
  );
}

export function shouldHighlightCode(code: string): boolean {
  return code.length <= MAX_HIGHLIGHTED_LENGTH;
}

function languageFromMarkdownClass(markdownClass: string): CodeLanguage | undefined {
  return EXTENSIONS.get((/\blanguage-(\S+)/.exec(markdownClass)?.[1] ?? markdownClass).toLowerCase());
}

function languageFromPath(path: string): CodeLanguage | undefined {
  const name = fileNameFromPath(path).toLowerCase();
  if (SPECIAL_FILES.has(name)) return SPECIAL_FILES.get(name);
  if (name.startsWith('dockerfile.')) return 'dockerfile';
  return name.includes('.') ? EXTENSIONS.get(name.slice(name.lastIndexOf('.') + 1)) : undefined;
}

function languageFromShebang(code: string): CodeLanguage | undefined {
  const line = code.split('\n', 1)[0]!.trim().toLowerCase();
  return line.startsWith('#!') ? INTERPRETERS.find(([pattern]) => pattern.test(line))?.[1] : undefined;
}

/** Also written in "latex" fences, but only formulas can be typeset. */
const TEX_DOCUMENT =
  /\\(?:documentclass|usepackage|chapter|(?:sub)*section)\b|\\begin\{(?:document|tabular|table|figure|itemize|enumerate)\}/;

export function isTexDocument(code: string): boolean {
  return TEX_DOCUMENT.test(code);
}

export type DiagramKind = 'svg' | 'mermaid' | 'plantuml' | 'math';

export function detectDiagramKind(language: string): DiagramKind | undefined {
  if (language === 'svg' || language === 'mermaid') return language;
  if (['plantuml', 'puml', 'uml'].includes(language)) return 'plantuml';
  return ['math', 'latex', 'tex', 'katex'].includes(language) ? 'math' : undefined;
}
