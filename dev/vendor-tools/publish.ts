import { createHash } from 'node:crypto';
import type { Cloud } from '../cloud/cloud.ts';
import { buildPack, type PackFiles } from '../cloud/gallery/packs.ts';
import { DOWNLOADS_PATH, NPM_PATH } from '../cloud/vendors/downloads.ts';
import type { Face } from './tool-files.ts';

const VERSION = '1.0.0';

export type Layout = 'direct' | 'assets-zip' | 'postinstall-download' | 'node-package' | 'platform';

export interface VendorTool {
  /** The code of "vendor-tool.cjs". */
  bundle: string;
  face: Face;
  /** The command's name. Its skill has the same name. */
  name: string;
}

/** Returns an executable script. It doesn't run as a native program on Windows. */
export function vendorScript(cloud: Cloud, { bundle, face }: Omit<VendorTool, 'name'>): string {
  return `#!${process.execPath}\nconst VENDOR_TOOL = ${JSON.stringify({ face, root: cloud.vendors.root })};\n${bundle}`;
}

export function npmRegistry({ sites }: Cloud): string {
  return new URL(NPM_PATH, sites).href;
}

/** Puts a file on the file server. The address is plain HTTP; the same port takes HTTPS. */
export function publishFile(cloud: Cloud, name: string, content: string | Uint8Array): { url: string; sha256: string } {
  cloud.vendors.files.set(name, Buffer.from(content));
  return {
    url: new URL(DOWNLOADS_PATH + name, cloud.sites).href,
    sha256: createHash('sha256').update(content).digest('hex'),
  };
}

export function skillText(name: string, command = name): string {
  return `---\nname: ${name}\ndescription: 开发用的模拟工具\n---\nExample: ${command} hello\n`;
}

/** Returns the `skillDownload` member of the tool's runtime row. */
export function publishSkill(cloud: Cloud, name: string) {
  const { url, sha256 } = publishFile(cloud, `${name}-skill.zip`, buildPack({ 'SKILL.md': skillText(name) }));
  return { urls: [url], dirName: name, sha256 };
}

/** Returns the archive of the SDK that the face "sdk" needs. */
export function sdkArchive(topFolder: string): Buffer {
  return buildPack({ [`${topFolder}/sdk/vrx`]: 'tool', [`${topFolder}/sdk/zorvikw`]: 'tool' });
}

/** Publishes the tool in one of the ways to install it. Returns the install members of its runtime row. */
export function publishVendorTool(cloud: Cloud, tool: VendorTool, layout: Layout) {
  const { name } = tool;
  const script = vendorScript(cloud, tool);
  const archive = buildPack({ [`bin/${name}`]: script });
  const forAll = (value: string) => ({ x64: value, arm64: value });
  const npm = (files: PackFiles) => {
    cloud.vendors.packages.set(name, { version: VERSION, files });
    return { exeName: name, npmPackage: `${name}@${VERSION}` };
  };

  switch (layout) {
    case 'direct': {
      const { url, sha256 } = publishFile(cloud, `${name}-amd64.zip`, archive);
      publishFile(cloud, `${name}-arm64.zip`, archive);
      const urls = [url.replace('amd64', '{arch}')];
      return { exeName: name, directDownload: { urls, sha256: forAll(sha256), exePathInZip: `bin/${name}` } };
    }
    case 'assets-zip': {
      const skills = buildPack({ [`${name}/SKILL.md`]: skillText(name) });
      const row = npm({
        'assets/tool-amd64.zip': archive,
        'assets/tool-arm64.zip': archive,
        'assets/skills.zip': skills,
      });
      return { ...row, npmLayout: layout, npmAssets: { exeZipName: 'tool-{arch}.zip', skillsZipName: 'skills.zip' } };
    }
    case 'postinstall-download': {
      const { url, sha256 } = publishFile(cloud, name, script);
      const installer = `fetch(${JSON.stringify(url)}).then((response) => response.text())
        .then((code) => require('node:fs').writeFileSync(__dirname + '/tool', code));`;
      const npmAssets = { installerScript: 'install.cjs', installedExePath: 'tool', sha256: forAll(sha256) };
      return { ...npm({ 'install.cjs': installer }), npmLayout: layout, npmAssets };
    }
    case 'node-package': {
      const row = npm({ 'cli.cjs': script, 'SKILL.md': skillText(name) });
      const skillFromPackage = { file: 'SKILL.md', dirName: name };
      return {
        ...row,
        npmLayout: layout,
        cliRuntime: 'node' as const,
        nodeEntry: 'cli.cjs',
        shimName: name,
        skillFromPackage,
      };
    }
    case 'platform':
      return { ...npm({ 'bin/tool': script }), npmAssets: { platformExePath: forAll(`${name}/bin/tool`) } };
  }
}
