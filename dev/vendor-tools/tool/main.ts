// Plays the command-line tool of a vendor whose real one can't be had for development.
import { type Face, ToolFiles, VENDOR_SITE } from '../tool-files.ts';
import { runFace } from './faces.ts';

/** Declared by `vendorScript` in front of the bundle. */
declare const VENDOR_TOOL: { face: Face; root: string };

const { face, root } = VENDOR_TOOL;
const files = new ToolFiles(root, face);
const args = process.argv.slice(2);
files.record(args);
const run = { args, files, consentPage: `${VENDOR_SITE}/authorize?tool=${face}` };
void Promise.resolve(runFace(face, run)).then((code) => (process.exitCode = code));
