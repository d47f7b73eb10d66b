// Packs and signs a connector's folder, and writes the two files with which `npm start` offers it.
import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, relative, resolve, sep } from 'node:path';
import { packFiles } from './pack.ts';
import { openSigningKey } from './signing-key.ts';

/**
 * The cast to this type checks nothing at run time, so the folder's connector.json has to provide
 * these members.
 */
interface Manifest {
  id: string;
  publisher: string;
  display: { name: string };
}

const [folder, output, sequence = '1'] = process.argv.slice(2);
if (!folder || !output) {
  console.error('Usage: pack-connector FOLDER OUTPUT_FOLDER [RELEASE_SEQUENCE]');
  process.exit(2);
}

const paths = readdirSync(folder, { recursive: true, withFileTypes: true })
  .filter((entry) => entry.isFile())
  .map((entry) => join(entry.parentPath, entry.name));
/**
 * Entry names are relative to the folder and use forward slashes on every platform: on Windows
 * "skills\a\SKILL.md" becomes "skills/a/SKILL.md".
 */
const files = Object.fromEntries(
  paths.map((path) => [relative(folder, path).replaceAll(sep, '/'), readFileSync(path)]),
);
const manifest = JSON.parse(readFileSync(join(folder, 'connector.json'), 'utf8')) as Manifest;
const { id, publisher, display } = manifest;

// The output folder must exist before the key is opened, because the key's path lies inside it.
mkdirSync(output, { recursive: true });
const key = openSigningKey(join(output, 'private.key'), { keyId: `${publisher}-${id}`, publisher, idPatterns: [id] });
/**
 * The sequence is text from the command line, with '1' as its default, and the release needs a
 * number.
 */
const zip = packFiles(files, key, { releaseSequence: Number(sequence) });
/**
 * The hash covers the finished archive, signature included, so exactly these bytes must be written
 * below.
 */
const sha256 = createHash('sha256').update(zip).digest('hex');
const packages = [{ id, title: display.name, zipPath: `${id}.zip`, sha256 }];
writeFileSync(join(output, `${id}.zip`), zip);
// Only the trusted part of the key goes into this file, wrapped in a list.
writeFileSync(join(output, 'key.json'), JSON.stringify([key.trusted], null, 2));
writeFileSync(join(output, 'packages.json'), JSON.stringify({ schemaVersion: 1, packages }, null, 2));
console.log(`${id}.zip is signed. "key.json" holds the key for "trusted-keys.json".
To try it, run "npm start" with ZARN_CONNECTOR_PACKAGES=${resolve(output, 'packages.json')}`);
