// Plays the command-line tool of a vendor whose real one can't be had for development.
import { spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Face, ToolFiles, VENDOR_SITE } from '../tool-files.ts';
import { runFace } from './faces.ts';

/** Declared by `vendorScript` in front of the bundle. */
declare const VENDOR_TOOL: { face: Face; root: string };

const { face, root } = VENDOR_TOOL;
const files = new ToolFiles(root, face);
const args = process.argv.slice(2);
const { fault } = files.state;
files.record(args);

function flood(): void {
  process.stdout.write('x'.repeat(65_536), flood);
}

if (fault === 'hang' || fault === 'flood') {
  const child = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
  writeFileSync(join(files.dir, 'pids.json'), JSON.stringify([process.pid, child.pid]));
  if (fault === 'flood') flood();
} else {
  const run = { args, files, consentPage: `${VENDOR_SITE}/authorize?tool=${face}` };
  void Promise.resolve(runFace(face, run)).then((code) => (process.exitCode = code));
}
