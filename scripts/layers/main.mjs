import { readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { root } from '../prepare.mjs';
import { checkLayers } from './check.mjs';

const files = ['src', 'dev', 'tests']
  .flatMap((top) => readdirSync(join(root, top), { recursive: true }).map((name) => `${top}/${name}`))
  .map((file) => file.replaceAll('\\', '/'))
  .filter((file) => /\.tsx?$/.test(file));
const problems = checkLayers(new Map(files.map((file) => [file, readFileSync(join(root, file), 'utf8')])));
for (const problem of problems) console.error(problem);
console.log(`${files.length} files, ${problems.length} violations`);
process.exit(problems.length > 0 ? 1 : 0);
