import { createHighlighterCoreSync, type LanguageRegistration } from 'shiki/core';
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript';
import type { ColourResponse, ColourRequest } from './code-colours.ts';
import type { CodeLanguage } from './code-languages.ts';

const GRAMMARS: Record<CodeLanguage, () => Promise<{ default: LanguageRegistration[] }>> = {
  bat: () => import('shiki/langs/bat.mjs'),
  c: () => import('shiki/langs/c.mjs'),
  cpp: () => import('shiki/langs/cpp.mjs'),
  csharp: () => import('shiki/langs/csharp.mjs'),
  css: () => import('shiki/langs/css.mjs'),
  dart: () => import('shiki/langs/dart.mjs'),
  diff: () => import('shiki/langs/diff.mjs'),
  dockerfile: () => import('shiki/langs/dockerfile.mjs'),
  go: () => import('shiki/langs/go.mjs'),
  graphql: () => import('shiki/langs/graphql.mjs'),
  html: () => import('shiki/langs/html.mjs'),
  ini: () => import('shiki/langs/ini.mjs'),
  java: () => import('shiki/langs/java.mjs'),
  javascript: () => import('shiki/langs/javascript.mjs'),
  json: () => import('shiki/langs/json.mjs'),
  kotlin: () => import('shiki/langs/kotlin.mjs'),
  lua: () => import('shiki/langs/lua.mjs'),
  make: () => import('shiki/langs/make.mjs'),
  markdown: () => import('shiki/langs/markdown.mjs'),
  php: () => import('shiki/langs/php.mjs'),
  powershell: () => import('shiki/langs/powershell.mjs'),
  proto: () => import('shiki/langs/proto.mjs'),
  python: () => import('shiki/langs/python.mjs'),
  r: () => import('shiki/langs/r.mjs'),
  ruby: () => import('shiki/langs/ruby.mjs'),
  rust: () => import('shiki/langs/rust.mjs'),
  scala: () => import('shiki/langs/scala.mjs'),
  shellscript: () => import('shiki/langs/shellscript.mjs'),
  sql: () => import('shiki/langs/sql.mjs'),
  swift: () => import('shiki/langs/swift.mjs'),
  toml: () => import('shiki/langs/toml.mjs'),
  tsx: () => import('shiki/langs/tsx.mjs'),
  xml: () => import('shiki/langs/xml.mjs'),
  yaml: () => import('shiki/langs/yaml.mjs'),
};

const INK = 'var(--ink)';

const highlighter = createHighlighterCoreSync({
  engine: createJavaScriptRegexEngine({ forgiving: true }),
  langs: [],
  themes: [
    {
      name: 'app',
      type: 'light',
      fg: INK,
      bg: 'var(--bg-sunken)',
      settings: [
        { scope: ['comment', 'punctuation.definition.comment'], settings: { foreground: 'var(--ink-3)' } },
        { scope: ['keyword', 'storage', 'entity.name.tag'], settings: { foreground: 'var(--accent)' } },
        { scope: ['string', 'markup.inserted'], settings: { foreground: 'var(--ok)' } },
        { scope: ['constant', 'support.constant'], settings: { foreground: 'var(--warn)' } },
        { scope: ['markup.deleted'], settings: { foreground: 'var(--danger)' } },
        { scope: ['markup.bold', 'markup.heading'], settings: { fontStyle: 'bold' } },
        { scope: ['markup.italic'], settings: { fontStyle: 'italic' } },
        { scope: ['keyword.operator'], settings: { foreground: 'var(--ink-2)' } },
      ],
    },
  ],
});

const languagePromises = new Map<CodeLanguage, Promise<void>>();

function ensureLanguage(language: CodeLanguage): Promise<void> {
  let loading = languagePromises.get(language);
  if (!loading) {
    loading = GRAMMARS[language]().then((grammar) => highlighter.loadLanguageSync(grammar.default));
    languagePromises.set(language, loading);
    loading.catch(() => languagePromises.delete(language));
  }
  return loading;
}

async function colour({ code, language }: ColourRequest): Promise<ColourResponse['lines']> {
  await ensureLanguage(language);
  return highlighter
    .codeToTokensBase(code, { lang: language, theme: 'app' })
    .map((tokens) =>
      tokens.map(({ content, color, fontStyle }) => ({ content, fontStyle, ...(color !== INK && { color }) })),
    );
}

addEventListener('message', async ({ data }: MessageEvent<ColourRequest>) => {
  // Without colours, the viewer keeps the plain lines.
  const lines = await colour(data).catch(() => []);
  postMessage({ id: data.id, lines } satisfies ColourResponse);
});
