// Makes the program of a Windows release, "PelvoDevu.exe": a copy of Node that opens no console window and starts the
// application by itself. Usage: node scripts/windows-program.mjs NODE_EXE FOLDER
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { root } from './prepare.mjs';

/** The value of a program's "subsystem" field for which Windows opens no console window. */
const WINDOWS_SUBSYSTEM = 2;
const [DATA, ENGLISH] = [10, 1033];
/** Node looks for a main script of its own if a 1 follows this text in its program. */
const SCRIPT_MARK = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2:';

/** The folder must be the one that contains `core/main.js`. */
export async function makeWindowsProgram(nodeExe, folder) {
  const { Data, NtExecutable, NtExecutableResource, Resource } = await import('resedit');
  const { productName: name, version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  // The signature would no longer be valid.
  const program = NtExecutable.from(readFileSync(nodeExe), { ignoreCert: true });
  const resources = NtExecutableResource.from(program);
  const { entries } = resources;

  const [info] = Resource.VersionInfo.fromEntries(entries);
  const [language] = info.getAllLanguagesForStringValues();
  const { ProductVersion: nodeVersion } = info.getStringValues(language);
  if (nodeVersion !== process.versions.node) {
    throw new Error(`${nodeExe} is Node ${nodeVersion}, but this build runs with ${process.versions.node}`);
  }
  info.setFileVersion(version);
  info.setProductVersion(version);
  const own = { CompanyName: name, ProductName: name, FileDescription: name, InternalName: name };
  info.setStringValues(language, { ...own, OriginalFilename: `${name}.exe` });
  info.outputToResourceEntries(entries);

  const icon = Data.RawIconItem.from(readFileSync(join(root, 'src/shell/tray-icon.png')), 256, 256, 32);
  const [{ id, lang }] = Resource.IconGroupEntry.fromEntries(entries);
  Resource.IconGroupEntry.replaceIconsForResource(entries, id, lang, [icon]);

  const script = new Uint8Array(packMainScript()).buffer;
  entries.push({ type: DATA, id: 'NODE_SEA_BLOB', lang: ENGLISH, codepage: 0, bin: script });
  resources.outputResource(program);
  program.newHeader.optionalHeader.subsystem = WINDOWS_SUBSYSTEM;
  const content = Buffer.from(program.generate());
  content.write('1', content.indexOf(`${SCRIPT_MARK}0`) + SCRIPT_MARK.length);
  writeFileSync(join(folder, `${name}.exe`), content);
}

/** Returns the script in the form that Node finds in its program. */
function packMainScript() {
  const folder = mkdtempSync(join(tmpdir(), 'windows-program-'));
  const [config, output] = ['config.json', 'script'].map((name) => join(folder, name));
  try {
    const main = join(root, 'scripts/windows-launch.cjs');
    writeFileSync(config, JSON.stringify({ main, output, disableExperimentalSEAWarning: true }));
    execFileSync(process.execPath, ['--experimental-sea-config', config]);
    return readFileSync(output);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) await makeWindowsProgram(...process.argv.slice(2));
