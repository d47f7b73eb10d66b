/*
 * Gives a test a throwaway folder with a user's data root, an installation's resources and a log
 * that it can read back. The paths are only computed at first: the skills folder comes into being
 * when a test writes to it.
 */
import { mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { UserScope } from '#core/base';
import { resolveDovrinSkillsDir } from '../folders.ts';

export function skillText(name: string, body = ''): string {
  return `---\nname: ${name}\ndescription: about ${name}\n---\n${body}`;
}

export function writeFiles(dir: string, files: Record<string, string | Uint8Array>): string {
  for (const [path, data] of Object.entries(files)) {
    // Creates the parents first, so that a key such as `data/seen.json` works in an empty folder.
    mkdirSync(dirname(join(dir, path)), { recursive: true });
    writeFileSync(join(dir, path), data);
  }
  return dir;
}

/** A user's data root and an installation's resources, removed when the test ends. */
export function createUserFolder() {
  const dir = mkdtempSync(join(tmpdir(), 'skills-'));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true, maxRetries: 10 }));
  // Aborting it plays the user's departure, since its signal is the one in the user's scope.
  const leave = new AbortController();
  const user: UserScope = { uid: 'u', key: 'k', root: join(dir, 'user'), signal: leave.signal };
  const resourcesDir = join(dir, 'resources');
  const skillsDir = resolveDovrinSkillsDir(user.root);
  const lines: string[] = [];
  const write = (line: string) => void lines.push(line);
  return {
    dir,
    user,
    leave,
    userRoot: user.root,
    resourcesDir,
    skillsDir,
    log: { info: write, warn: write, error: write },
    logged: () => lines.join('\n'),
    read: (path: string) => readFileSync(join(skillsDir, path), 'utf8'),
    // Leaves out names with a dot, such as hidden folders. It throws if no skill has been written
    // yet.
    slugs: () => readdirSync(skillsDir).filter((name) => !name.includes('.')),
    /** Writes the built-in pack. */
    ship(...skills: { slug: string; version?: string; packMd5?: string; files?: Record<string, string> }[]) {
      const entries = skills.map(({ slug, version = '1', packMd5, files }) => {
        // The version is the body of the text, so two versions differ in content. An own
        // `SKILL.md` in `files` comes later and wins.
        writeFiles(join(resourcesDir, 'skills', slug), { 'SKILL.md': skillText(slug, version), ...files });
        return { slug, version, packMd5 };
      });
      writeFiles(resourcesDir, { 'skills/manifest.json': JSON.stringify({ skills: entries }) });
    },
  };
}
