/*
 * Runs the Office files below a folder through the app and prints a line with outcome and time for
 * each. By default it opens them and takes screenshots, with --edit it changes them instead, and
 * with --formulas it only compares the workbooks' formulas and ends there. One running app serves
 * file after file until one fails, and the next file then gets a fresh one. The exit code is 1 if
 * there were faults.
 */
import { mkdtemp, readdir, readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join, relative, resolve, sep } from 'node:path';
import { parseArgs } from 'node:util';
import { LinkedFiles } from '../previews/linked-files.ts';
import { TestComputer } from '../support/application.ts';
import { switchDockPlugins } from '../support/dock-plugins.ts';
import { signIn } from '../support/person.ts';
import { compareFormulas } from './compare-formulas.ts';
import { canEdit, editDocument, switchOnEditors } from './edit-document.ts';
import { openDocument } from './open-document.ts';

/**
 * Names that start with "~$" belong to the lock files that Office puts beside open documents. The
 * older formats without a final x or m do not match.
 */
const OFFICE_FILE = /^(?!~\$).*\.(?:doc|xls|ppt)[xm]$/i;

const { positionals, values } = parseArgs({
  allowPositionals: true,
  options: { edit: { type: 'string' }, formulas: { type: 'boolean' } },
});
// npm runs scripts in the project's folder, but the paths are relative to where it was called.
const absolute = (path: string) => resolve(process.env.INIT_CWD ?? '.', path);
const [folder, screenshots] = positionals.map(absolute);
const edited = values.edit && absolute(values.edit);
if (!folder) {
  console.error('Usage: npm run corpus -- FOLDER [SCREENSHOTS | --edit OUT | --formulas]');
  process.exit(1);
}
/**
 * Matches a folder of exactly this name anywhere in the path, even above FOLDER. Its files may be
 * refused without counting as a fault, and --edit leaves them out.
 */
const isDamaged = (name: string) => join(folder, name).split(sep).includes('damaged');
const names = (await readdir(folder, { recursive: true, withFileTypes: true }))
  .filter((entry) => entry.isFile() && OFFICE_FILE.test(entry.name))
  .map((entry) => relative(folder, join(entry.parentPath, entry.name)))
  .filter((name) => !edited || (canEdit(name) && !isDamaged(name)))
  .toSorted();
if (values.formulas) {
  const faults = await compareFormulas(
    folder,
    names.filter((name) => /\.xls[xm]$/i.test(name)),
  );
  process.exit(faults > 0 ? 1 : 0);
}
const output = edited ?? screenshots ?? (await mkdtemp(join(tmpdir(), 'corpus-')));

let computer: TestComputer | undefined;
// A signal would end the process without running the "finally" below, so the computer is disposed
// of here. The exit follows even if that fails.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => void Promise.resolve(computer?.dispose()).finally(() => process.exit(1)));
}

/**
 * The page that is handed on in edit mode comes from a second start, made after the editors were
 * switched on.
 */
async function startAfresh() {
  await computer?.dispose();
  computer = await TestComputer.create();
  let page = await computer.start();
  await signIn(page);
  if (!edited) await switchDockPlugins(page, { off: ['ppt-editor'] });
  if (edited) {
    await switchOnEditors(page);
    await computer.closeWindow(page);
    page = await computer.start();
  }
  return { page, files: await LinkedFiles.start(page) };
}

let done = 0;
let faults = 0;
try {
  let app: Awaited<ReturnType<typeof startAfresh>> | undefined;
  for (const [index, name] of names.entries()) {
    // Starts the app for the first file and again after a failure, which clears the variable.
    app ??= await startAfresh();
    // A plain name, because it goes into a Markdown link.
    const copy = `${index}${extname(name)}`;
    await app.files.write(copy, await readFile(join(folder, name)));
    const { outcome, milliseconds, detail } = edited
      ? await editDocument(app, copy, join(folder, name), join(output, name))
      : await openDocument(app, copy, join(output, `${name}.png`));
    if (outcome === 'opened' || outcome === 'edited') done += 1;
    else if (outcome === 'FAILED' || (outcome === 'refused' && !isDamaged(name))) faults += 1;
    // The window may hang or be gone.
    if (outcome === 'FAILED') app = undefined;
    console.log(`${outcome.padEnd(8)}${String(milliseconds).padStart(6)} ms  ${name}  ${detail}`.trimEnd());
  }
} finally {
  await computer?.dispose();
}
console.log(
  `\n${edited ? 'Results' : 'Screenshots'}: ${output}\n${done} of ${names.length} ${edited ? 'edited' : 'opened'}`,
);
process.exit(faults > 0 ? 1 : 0);
