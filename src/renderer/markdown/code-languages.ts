/** The fence names of each highlighted language. */
const NAMES: Record<string, string[]> = {
  bat: ['bat', 'batch', 'cmd'],
  c: ['c', 'h', 'cpp', 'c++', 'hpp', 'objc'],
  csharp: ['csharp', 'cs', 'c#'],
  css: ['css', 'scss', 'less'],
  diff: ['diff', 'patch'],
  go: ['go', 'golang'],
  html: ['html', 'htm', 'vue', 'svelte'],
  java: ['java', 'kotlin', 'kt'],
  json: ['json', 'jsonc', 'json5', 'jsonl'],
  powershell: ['powershell', 'ps1', 'ps', 'pwsh'],
  python: ['python', 'py', 'python3'],
  rust: ['rust', 'rs'],
  shellscript: ['shellscript', 'bash', 'sh', 'shell', 'zsh', 'console'],
  sql: ['sql', 'mysql', 'postgresql', 'sqlite'],
  tsx: ['typescript', 'ts', 'tsx', 'javascript', 'js', 'jsx', 'mjs', 'node'],
  xml: ['xml', 'svg', 'xsl'],
  yaml: ['yaml', 'yml'],
};

const LANGUAGES = new Map(Object.entries(NAMES).flatMap(([language, names]) => names.map((name) => [name, language])));

/** Returns undefined for an unsupported language. */
export function codeLanguage(fenceInfo: string): string | undefined {
  return LANGUAGES.get(
    fenceInfo
      .trim()
      .split(/[\s{,]/, 1)[0]!
      .toLowerCase(),
  );
}
