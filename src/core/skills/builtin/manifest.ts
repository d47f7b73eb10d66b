/*
 * Locates the skills shipped in the resources folder and reads their manifest. Entries are checked
 * one by one in loadSkillsManifest, so a bad one is dropped without hiding the rest, and
 * builtinSkillSlugs builds on that checked list.
 */
import { join } from 'node:path';
import { fieldsOf, itemsOf, textOf } from '#shared/lib/fields';
import { isValidSkillSlug, readJson } from '../folders.ts';
import { md5Of } from '../packs/origin.ts';

export interface BuiltinSkill {
  slug: string;
  name: string;
  version: string;
  /** Of the market pack that the skill was built from. */
  packMd5?: string;
}

export interface SkillsManifest {
  skills: BuiltinSkill[];
}

export function skillsPackDir(resourcesDir: string): string {
  return join(resourcesDir, 'skills');
}

export function manifestFile(resourcesDir: string): string {
  return join(skillsPackDir(resourcesDir), 'manifest.json');
}

export function skillSourceDir(resourcesDir: string, slug: string): string {
  return join(skillsPackDir(resourcesDir), slug);
}

/** Returns null if the manifest is missing or lists no valid skill. */
export async function loadSkillsManifest(resourcesDir: string): Promise<SkillsManifest | null> {
  const skills = itemsOf(fieldsOf(await readJson(manifestFile(resourcesDir))).skills).flatMap((entry) => {
    const slug = textOf(entry.slug);
    const version = textOf(entry.version);
    const packMd5 = md5Of(entry.packMd5);
    // The slug becomes a folder name in skillSourceDir, so an invalid one must not get through.
    if (!slug || !version || !isValidSkillSlug(slug)) return [];
    // A missing name falls back to the slug. Without a usable checksum the packMd5 key is left out
    // altogether.
    return [{ slug, name: textOf(entry.name) ?? slug, version, ...(packMd5 && { packMd5 }) }];
  });
  return skills.length > 0 ? { skills } : null;
}

/**
 * Without a manifest the Set is built from undefined, which makes it empty.
 */
export async function builtinSkillSlugs(resourcesDir: string): Promise<Set<string>> {
  return new Set((await loadSkillsManifest(resourcesDir))?.skills.map(({ slug }) => slug));
}

/** Compares the leading number of each dotted part, so "1.2.3-rc1" equals "1.2.3". */
export function cmpVersion(a: string, b: string): number {
  // A part without a leading number gives NaN and so counts as 0: "1.x" becomes [1, 0].
  const parts = (version: string) => version.split('.').map((part) => Number.parseInt(part, 10) || 0);
  const [left, right] = [parts(a), parts(b)];
  for (let index = 0; index < Math.max(left.length, right.length); index += 1) {
    // Parts are compared as numbers, so "1.10" is above "1.9" (10 - 9 = 1). Missing parts count as
    // 0, which makes "1.2" equal to "1.2.0".
    const difference = (left[index] ?? 0) - (right[index] ?? 0);
    if (difference !== 0) return Math.sign(difference);
  }
  return 0;
}
