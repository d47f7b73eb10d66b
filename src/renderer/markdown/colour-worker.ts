import { createHighlighterCoreSync } from 'shiki/core';
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript';
import bat from 'shiki/langs/bat.mjs';
import c from 'shiki/langs/c.mjs';
import csharp from 'shiki/langs/csharp.mjs';
import css from 'shiki/langs/css.mjs';
import diff from 'shiki/langs/diff.mjs';
import go from 'shiki/langs/go.mjs';
import html from 'shiki/langs/html.mjs';
import java from 'shiki/langs/java.mjs';
import json from 'shiki/langs/json.mjs';
import powershell from 'shiki/langs/powershell.mjs';
import python from 'shiki/langs/python.mjs';
import rust from 'shiki/langs/rust.mjs';
import shellscript from 'shiki/langs/shellscript.mjs';
import sql from 'shiki/langs/sql.mjs';
import tsx from 'shiki/langs/tsx.mjs';
import xml from 'shiki/langs/xml.mjs';
import yaml from 'shiki/langs/yaml.mjs';
import type { ColourResponse, ColourRequest } from './code-colours.ts';

const INK = 'var(--ink)';

const highlighter = createHighlighterCoreSync({
  engine: createJavaScriptRegexEngine({ forgiving: true }),
  langs: [bat, c, csharp, css, diff, go, html, java, json, powershell, python, rust, shellscript, sql, tsx, xml, yaml],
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
        { scope: ['keyword.operator'], settings: { foreground: 'var(--ink-2)' } },
      ],
    },
  ],
});

addEventListener('message', ({ data: { id, code, language } }: MessageEvent<ColourRequest>) => {
  const lines = highlighter
    .codeToTokensBase(code, { lang: language, theme: 'app' })
    .map((tokens) => tokens.map(({ content, color }) => ({ text: content, ...(color !== INK && { color }) })));
  postMessage({ id, lines } satisfies ColourResponse);
});
