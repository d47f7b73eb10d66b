import { mkdtemp, readdir, readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join, relative, resolve, sep } from 'node:path';
import { LinkedFiles } from '../previews/linked-files.ts';
import { TestComputer } from '../support/application.ts';
import { signIn } from '../support/person.ts';
import { openDocument } from './open-document.ts';

const OFFICE_FILE = /^(?!~\$).*\.(?:doc|xls|ppt)[xm]$/i;

// npm runs scripts in the project's folder, but the paths are relative to where it was called.
const [folder, screenshots] = process.argv.slice(2).map((path) => resolve(process.env.INIT_CWD ?? '.', path));
if (!folder) {
  console.error('Usage: npm run corpus -- FOLDER [SCREENSHOTS]');
  process.exit(1);
}
const names = (await readdir(folder, { recursive: true, withFileTypes: true }))
  .filter((entry) => entry.isFile() && OFFICE_FILE.test(entry.name))
  .map((entry) => relative(folder, join(entry.parentPath, entry.name)))
  .toSorted();
const output = screenshots ?? (await mkdtemp(join(tmpdir(), 'corpus-')));

let computer: TestComputer | undefined;
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => void Promise.resolve(computer?.dispose()).finally(() => process.exit(1)));
}

async function startAfresh() {
  await computer?.dispose();
  computer = await TestComputer.create();
  const page = await computer.start();
  await signIn(page);
  return { page, files: await LinkedFiles.start(page) };
}

let opened = 0;
let faults = 0;
try {
  let app: Awaited<ReturnType<typeof startAfresh>> | undefined;
  for (const [index, name] of names.entries()) {
    app ??= await startAfresh();
    // A plain name, because it goes into a Markdown link.
    const copy = `${index}${extname(name)}`;
    await app.files.write(copy, await readFile(join(folder, name)));
    const { outcome, milliseconds, detail } = await openDocument(app, copy, join(output, `${name}.png`));
    const mayBeRefused = join(folder, name).split(sep).includes('damaged');
    if (outcome === 'opened') opened += 1;
    else if (outcome === 'FAILED' || !mayBeRefused) faults += 1;
    // The window may hang or be gone.
    if (outcome === 'FAILED') app = undefined;
    console.log(`${outcome.padEnd(8)}${String(milliseconds).padStart(6)} ms  ${name}  ${detail}`.trimEnd());
  }
} finally {
  await computer?.dispose();
}
console.log(`\nScreenshots: ${output}\n${opened} of ${names.length} opened`);
process.exit(faults > 0 ? 1 : 0);
