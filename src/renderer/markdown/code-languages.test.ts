import { expect, test } from 'vitest';
import { resolveCodeLanguage } from './code-languages.ts';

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
