/*
 * Measures how much a hundred extra skills slow the application's start. The skills are written
 * once to a shelf folder and then renamed into and out of the skills folder, so starts with and
 * without them alternate. Each start opens a new application, waits until it reports running,
 * counts the listed skills and closes it again.
 */
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { resolveDovrinSkillsDir } from '#core/skills';
import type { TestComputer } from '../support/application.ts';
import type { Row } from './measure.ts';
import { userFolder } from './sessions.ts';
import { openApplication } from './windows.ts';

const RUNS = 7;
const SKILLS = 100;

/** Measures the time from launch until the agent is connected. */
export async function measureInstalledSkills(computer: TestComputer): Promise<Row[]> {
  const skillsDir = resolveDovrinSkillsDir(await userFolder(computer));
  const shelf = join(computer.dir, 'shelved-skills');
  const slugs = Array.from({ length: SKILLS }, (_, index) => `skill-${index}`);
  for (const slug of slugs) await writeSkill(join(shelf, slug), slug);
  // Renaming moves a skill without copying its files, which requires both folders to be on the
  // same file system.
  const moveAll = (from: string, to: string) =>
    Promise.all(slugs.map((slug) => rename(join(from, slug), join(to, slug))));

  // The first start copies the built-in skills.
  const { listed: builtin } = await start(computer);
  const figures: number[] = [];
  const floors: number[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    floors.push((await start(computer)).ms);
    await moveAll(shelf, skillsDir);
    const { ms, listed } = await start(computer);
    // Shows that the skills were really picked up: with 12 built-in ones, the agent must list 112.
    if (listed !== builtin + SKILLS) throw new Error(`The agent lists ${listed} skills`);
    figures.push(ms);
    // Empties the skills folder of them again, so the next floor is measured without them and the
    // final removal of the shelf deletes them all.
    await moveAll(skillsDir, shelf);
  }
  await rm(shelf, { recursive: true });
  return [
    {
      what: 'Agent ready with 100 skills installed',
      unit: 'ms',
      figures,
      floor: 'with none',
      floors,
      aim: { timesFloor: 1.1 },
    },
  ];
}

export async function writeSkill(dir: string, slug: string): Promise<void> {
  await mkdir(dir, { recursive: true });
  await writeFile(
    join(dir, 'SKILL.md'),
    `---\nname: ${slug}\ndescription: 示例技能\n---\n${'一个步骤。\n'.repeat(200)}`,
  );
  // Ten files of 20,000 bytes add 200 KB to each skill, about 20 MB for all hundred.
  for (let file = 0; file < 10; file += 1) await writeFile(join(dir, `reference-${file}.md`), 'x'.repeat(20_000));
}

async function start(computer: TestComputer): Promise<{ ms: number; listed: number }> {
  // Uses the wall clock because the end is read in the page, whose `performance.now()` counts from
  // a different origin. The page polls every 5 ms, and the skills are counted after the clock is
  // read.
  const startedAt = Date.now();
  const { page, close } = await openApplication(computer);
  const readyAt = await page.evaluate<number>(`(async () => {
    while ((await zarn.rezuvevoviz.health()).phase !== 'running') await new Promise((next) => setTimeout(next, 5));
    return Date.now();
  })()`);
  const listed = await page.evaluate<number>('zarn.skills.list().then((skills) => skills.length)');
  await close();
  return { ms: readyAt - startedAt, listed };
}
