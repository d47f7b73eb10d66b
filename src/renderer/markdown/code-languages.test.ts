import { expect, test } from 'vitest';
import { isTexDocument, resolveCodeLanguage } from './code-languages.ts';

test.each([
  [{ path: 'C:\\a.b\\Dockerfile.dev' }, 'dockerfile'],
  [{ path: 'a/Makefile', markdownClass: 'py' }, 'make'],
  [{ path: 'a.unknown', markdownClass: 'py' }, 'python'],
  [{ markdownClass: 'wide language-C#' }, 'csharp'],
  [{ path: 'go' }, undefined],
  [{ path: 'run', code: '#!/usr/bin/env python3.11\nbash' }, 'python'],
  [{ path: 'run.txt', code: '#!/bin/sh' }, undefined],
  [{ code: '#!/usr/bin/pwsh' }, 'powershell'],
])('%j is %s', (hints, language) => {
  expect(resolveCodeLanguage({ code: '', ...hints })).toBe(language);
});

test.each([
  ['\\documentclass{article}\n\\begin{document}正文\\end{document}', true],
  ['\\subsection*{方法}', true],
  ['\\begin{tabular}{cc}1 & 2\\end{tabular}', true],
  ['\\begin{aligned}a &= b\\end{aligned}', false],
])('%j is a TeX document: %s', (code, isDocument) => {
  expect(isTexDocument(code)).toBe(isDocument);
});
