import { existsSync, readFileSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Lists every skill folder of the built-in pack in its "manifest.json", from the front matter of "SKILL.md". */
export async function writeSkillsManifest(packDir) {
  const { parse } = await import('yaml');
  const slugs = readdirSync(packDir).filter((slug) => existsSync(join(packDir, slug, 'SKILL.md')));
  const skills = slugs.sort().map((slug) => {
    const block = /^---\r?\n(.*?)\r?\n---/s.exec(readFileSync(join(packDir, slug, 'SKILL.md'), 'utf8'))?.[1] ?? '';
    const { name, description, version = '1.0.0', packMd5 } = parse(block, { schema: 'failsafe' }) ?? {};
    if (!name || !description) throw new Error(`The built-in skill "${slug}" needs a name and a description`);
    return { slug, name, version, packMd5 };
  });
  writeFileSync(join(packDir, 'manifest.json'), JSON.stringify({ skills }, null, 2));
}
