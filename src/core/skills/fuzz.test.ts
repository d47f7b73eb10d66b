/*
 * Feeds damaged variants of valid samples to the readers of outside data: the three gallery
 * mappers, the front matter parser and the ZIP unpacker. A `fuzz` call pairs a sample with a
 * target and, where failing is legitimate, a `refuses` rule that tells acceptable errors from real
 * ones. Two plain tests at the end pin down single inputs that need an exact result.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { errorMessage } from '#shared/lib/errors';
import { fuzz, withCode } from '#shared/testing/fuzz';
import { DEEP_JSON, mutatedBytes, mutatedJson, mutatedText } from '#shared/testing/mutate';
import { mapChipsPage } from './gallery/chips.ts';
import { mapExpertPage } from './gallery/expert-pages.ts';
import { mapMarketPage } from './gallery/market.ts';
import { parseSkillFrontmatter } from './install/front-matter.ts';
import { extractSkillZip } from './packs/unpack.ts';

/**
 * One item carries fields of all three catalogs, so the same reply exercises each mapper.
 * `examples` and `defaultGameplayImage` hold JSON inside a string, which reaches the second round
 * of parsing.
 */
const contentExtendParam = {
  skillId: 's',
  name: '名',
  installCount: 3,
  skillSource: [{ name: 'maker', desc: 'https://a' }],
  examples: '{"items":[{"zh":"例","url":"https://e"}]}',
  defaultGameplayImage: '["",{"url":"https://i"}]',
  skills: [{ skill: 'a' }],
  tags: [{ zh: '甲' }],
  memberInfos: [{ type: 'lead', icon: 'https://i' }],
};
const contents = [{ contentId: 'c', title: '题', contentExtendParam, extendInfo: '{"skillSignature":"x"}' }];
const column = { columnId: 'c', columnName: 'code', order: 1, contents };
/**
 * The column appears twice because the chips mapper reads items only from `subColumns`, while the
 * other two read a column's own `contents`.
 */
const page = { pageId: 'p', version: 1, columns: [{ ...column, subColumns: [column] }] };

fuzz(
  'gallery replies',
  mutatedJson({ contents: [{ pages: [page] }] }),
  (reply) => JSON.stringify([mapMarketPage(reply), mapExpertPage(reply), mapChipsPage(reply)]),
  { refuses: (error) => errorMessage(error).includes('数据为空') },
);

const SKILL = '---\nname: notes\ndescription: >\n  Takes notes\ntags: &a [x, {y: "z"}]\nmore: *a\n---\nText\n';

fuzz('skill descriptions', mutatedText(SKILL), parseSkillFrontmatter, { runs: 50 });

fuzz(
  'skill packs',
  mutatedBytes(zipSync({ 'a/SKILL.md': Buffer.from(SKILL), 'a/b/c.py': Buffer.from('1') }, { mtime: '2026-01-01' })),
  async (bytes) => {
    // Each input gets its own directory, so what one damaged pack leaves behind can't affect the
    // next.
    const dir = await mkdtemp(join(tmpdir(), 'pack-'));
    try {
      await writeFile(join(dir, 'pack.zip'), bytes);
      const root = await extractSkillZip(join(dir, 'pack.zip'), dir);
      parseSkillFrontmatter(await readFile(join(root, 'SKILL.md'), 'utf8'));
    } finally {
      await rm(dir, { recursive: true, force: true });
    }
  },
  { runs: 40, refuses: withCode(/^ZIP_|^SKILL_INVALID_PACK$/) },
);

test.each([
  ['a list', JSON.parse(DEEP_JSON) as unknown],
  ['text', DEEP_JSON],
])('a very deep image, given as %s, leaves its skill in the market', (_, defaultGameplayImage) => {
  const item = { contentId: 'c', contentExtendParam: { skillId: 's', defaultGameplayImage } };
  const pages = [{ pageId: 'p', columns: [{ columnId: 'c', contents: [item] }] }];
  expect(JSON.stringify(mapMarketPage({ contents: [{ pages }] }))).toContain('"slug":"s"');
});

// `Number` throws a TypeError for an object whose `toString` isn't callable, so the mapper has to
// pass the version through `idOf` first.
test('a page version that is no number counts as 1', () => {
  expect(mapChipsPage({ contents: [{ pages: [{ ...page, version: { toString: 0 } }] }] }).version).toBe(1);
});
