/*
 * Creates the large file tree that file benchmarks work on, inside the computer's own directory.
 * `openFileTree` derives all paths from constants, so it can return the same description whether
 * it has just written the tree or found it there.
 */
import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { TestComputer } from '../support/application.ts';

/**
 * Limits how many files are being written at once.
 */
const WRITE_BATCH_SIZE = 64;
/**
 * 1,900 folders × 100 files plus 10,000 pictures make 200,000.
 */
const FOLDERS = 1900;
const SUBJECTS = 20;
const FILES_PER_FOLDER = 100;
const PICTURES = 10_000;

/** 200,000 small files: one folder with 10,000 and the others with 100 each. */
export interface FileTree {
  root: string;
  pictures: string;
  folders: string[];
}

/** Creates the tree on first use. Shared by all benchmarks. */
export async function openFileTree(computer: TestComputer): Promise<FileTree> {
  const root = join(computer.dir, 'files');
  // Spreads the folders evenly over the subjects: folder 45 goes under subject 45 % 20 = 5.
  const folders = Array.from({ length: FOLDERS }, (_, folder) =>
    join(root, `项目 ${folder % SUBJECTS}`, `第 ${folder} 周`),
  );
  const tree = { root, pictures: join(root, '照片'), folders };
  if (existsSync(root)) return tree;
  await writeFiles(tree.pictures, PICTURES, (file) => `IMG_${file}.jpg`);
  for (const [index, folder] of folders.entries()) {
    // Numbers run on across folders, so file 7 of folder 3 is 307 and no two reports share a name.
    await writeFiles(folder, FILES_PER_FOLDER, (file) => `报告 ${index * FILES_PER_FOLDER + file}.md`);
  }
  return tree;
}

export async function writeFiles(folder: string, count: number, nameOf: (file: number) => string): Promise<void> {
  await mkdir(folder, { recursive: true });
  for (let start = 0; start < count; start += WRITE_BATCH_SIZE) {
    // The last batch may be shorter: 100 files are written as 64 and then 36.
    const batch = Array.from({ length: Math.min(WRITE_BATCH_SIZE, count - start) }, (_, index) =>
      nameOf(start + index),
    );
    await Promise.all(batch.map((name) => writeFile(join(folder, name), name)));
  }
}
