import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { TestComputer } from '../support/application.ts';

const FILES_AT_ONCE = 64;
const FOLDERS = 1900;
const SUBJECTS = 20;
const FILES_OF_FOLDER = 100;
const PICTURES = 10_000;

/** 200,000 small files: one folder with very many, the others with a hundred each. */
export interface FileTree {
  root: string;
  pictures: string;
  folders: string[];
}

/** Made once, for all measures that need it. */
export async function openFileTree(computer: TestComputer): Promise<FileTree> {
  const root = join(computer.dir, 'files');
  const folders = Array.from({ length: FOLDERS }, (_, folder) =>
    join(root, `项目 ${folder % SUBJECTS}`, `第 ${folder} 周`),
  );
  const tree = { root, pictures: join(root, '照片'), folders };
  if (existsSync(root)) return tree;
  await writeFiles(tree.pictures, PICTURES, (file) => `IMG_${file}.jpg`);
  for (const [index, folder] of folders.entries()) {
    await writeFiles(folder, FILES_OF_FOLDER, (file) => `报告 ${index * FILES_OF_FOLDER + file}.md`);
  }
  return tree;
}

async function writeFiles(folder: string, count: number, nameOf: (file: number) => string): Promise<void> {
  await mkdir(folder, { recursive: true });
  for (let start = 0; start < count; start += FILES_AT_ONCE) {
    const batch = Array.from({ length: Math.min(FILES_AT_ONCE, count - start) }, (_, index) => nameOf(start + index));
    await Promise.all(batch.map((name) => writeFile(join(folder, name), name)));
  }
}
