// The ways in which an npm package carries a tool.
import { existsSync } from 'node:fs';
import { copyFile, mkdir } from 'node:fs/promises';
import path, { join } from 'node:path';
import { extractArchive, removePath } from '#core/base';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { commandFile, shellScript, writeFresh } from '../../broker/shims.ts';
import { launchEntry, packagePath, refreshBridgeResources } from '../cli.ts';
import type { ServiceContext } from '../context.ts';
import { copyExecutable, findFileRecursive } from '../files.ts';
import { ARCH_PLACEHOLDER, assertDigest, digestForThisMachine } from './download.ts';
import { runNode } from './run-node.ts';

const PKG_INSTALLER_TIMEOUT_MS = 300_000;

/**
 * Turns what npm has put under node_modules into an installed tool, by the layout that the spec
 * names; a spec with no other known layout is taken as a platform package. The cleanup runs only
 * after the layout's step has succeeded. A node-package tool keeps node_modules, while the others
 * have copied what they need out of it by then.
 */
export async function finalizeNpmPackage(context: ServiceContext, spec: ConnectorRuntimeSpec, registry: string) {
  const { npmLayout } = spec;
  if (npmLayout === 'node-package') await finalizeNodePackage(context, spec);
  else if (npmLayout === 'assets-zip') await finalizeAssetsZip(context, spec);
  else if (npmLayout === 'postinstall-download') await finalizePostinstallDownload(context, spec, registry);
  else await finalizePlatformPackage(context, spec);
  const leftovers = ['package.json', 'package-lock.json', ...(npmLayout === 'node-package' ? [] : ['node_modules'])];
  await Promise.all(leftovers.map((name) => removePath(context.connectorDir(spec, name))));
}

/**
 * Returns the path it was given, so that a check can stand inside the expression that uses the
 * file.
 */
function existing(file: string, otherwise: string): string {
  if (!existsSync(file)) throw new Error(otherwise);
  return file;
}

async function finalizeNodePackage(context: ServiceContext, spec: ConnectorRuntimeSpec): Promise<void> {
  const { id, nodeEntry, bundledNodeEntry, shimName, skillFromPackage: skill } = spec;
  if (!nodeEntry) throw new Error('npm 包缺少入口脚本: (未配置 nodeEntry)');
  existing(packagePath(context, spec, nodeEntry), `npm 包缺少入口脚本: ${nodeEntry}`);
  const entry = launchEntry(context, spec);
  if (bundledNodeEntry) {
    // The bundled script is written to the path that the shims below launch.
    await copyFile(context.bundledPath(spec, bundledNodeEntry), entry);
    refreshBridgeResources(context, spec);
  }
  if (!shimName) throw new Error(`连接器 ${id} 缺少 shimName 配置`);

  // The skill is optional: a package without the file is installed all the same. The file is
  // stored as SKILL.md whatever its name was.
  if (skill && existsSync(packagePath(context, spec, skill.file))) {
    const folder = context.connectorDir(spec, 'skills', skill.dirName);
    await removePath(folder);
    await mkdir(folder, { recursive: true });
    await copyFile(packagePath(context, spec, skill.file), join(folder, 'SKILL.md'));
    context.log.info(`[connector] ${id} 包内技能已包装为 skills/${skill.dirName}`);
  }

  const node = context.options.node.exe;
  const shim = context.connectorDir(spec, shimName);
  // Windows starts the .cmd file and a POSIX shell the script without an extension, which
  // therefore needs the executable bit.
  writeFresh(`${shim}.cmd`, commandFile(node, entry, path, context.connectorDir(spec)), 0o644);
  writeFresh(shim, shellScript(node, entry), 0o755);
  context.log.info(`[connector] ${id} shim 已生成: ${shimName}.cmd / ${shimName}`);
}

async function finalizeAssetsZip(context: ServiceContext, spec: ConnectorRuntimeSpec): Promise<void> {
  const { exeZipName = '', skillsZipName } = spec.npmAssets ?? {};
  // On arm64 a name such as tool-{arch}.zip becomes tool-arm64.zip, on any other architecture
  // tool-amd64.zip. A missing name stays empty and is refused next.
  const assetName = exeZipName.replace('{arch}', ARCH_PLACEHOLDER);
  if (!assetName) throw new Error(`连接器 ${spec.id} 缺少 exeZipName 配置`);
  const asset = existing(packagePath(context, spec, 'assets', assetName), `npm 包缺少平台二进制: ${assetName}`);
  const unpacked = context.connectorDir(spec, '.bin-extract');
  try {
    // Files left from an interrupted run could otherwise be found by the search below.
    await removePath(unpacked);
    await extractArchive(asset, unpacked);
    const executable = await findFileRecursive(unpacked, context.exeName(spec));
    if (!executable) throw new Error(`${assetName} 内未找到 ${context.exeName(spec)}`);

    // The executable comes last: once it is there, no later install unpacks the skills.
    const skills = skillsZipName && packagePath(context, spec, 'assets', skillsZipName);
    if (skills && existsSync(skills)) {
      // Clearing the folder first drops skills that the new archive no longer has.
      await removePath(context.connectorDir(spec, 'skills'));
      await extractArchive(skills, context.connectorDir(spec, 'skills'));
      context.log.info(`[connector] ${spec.id} 技能组已解包到连接器目录`);
    }
    await copyExecutable(executable, context.exePath(spec));
  } finally {
    await removePath(unpacked);
  }
}

async function finalizePostinstallDownload(context: ServiceContext, spec: ConnectorRuntimeSpec, registry: string) {
  const { installerScript, installedExePath, sha256 } = spec.npmAssets ?? {};
  if (!installerScript || !installedExePath) throw new Error(`连接器 ${spec.id} 缺少安装脚本配置`);
  // Read before the script is started, so a machine without a digest fails before the script
  // downloads anything.
  const digest = digestForThisMachine(sha256);
  const script = existing(packagePath(context, spec, installerScript), `npm 包缺少安装脚本: ${installerScript}`);
  context.log.info(`[connector] 运行 ${spec.npmPackage} 包内安装脚本下载二进制…`);
  // npm was told to ignore scripts, so the package's installer is started here, with the registry
  // that served the package.
  await runNode(context, [script], registry, PKG_INSTALLER_TIMEOUT_MS);
  const produced = existing(packagePath(context, spec, installedExePath), `安装脚本未产出二进制: ${installedExePath}`);
  // The digest is of the produced executable, not of an archive, and it must match before the file
  // reaches its final path.
  await assertDigest(spec.id, produced, digest);
  await copyExecutable(produced, context.exePath(spec));
}

async function finalizePlatformPackage(context: ServiceContext, spec: ConnectorRuntimeSpec): Promise<void> {
  const exePath = spec.npmAssets?.platformExePath?.[process.arch];
  if (!exePath) throw new Error(`当前平台（${process.platform}-${process.arch}）暂无官方预编译二进制`);
  // The path starts at node_modules, not at the package, so the executable may lie in a separate
  // package for each architecture.
  const source = existing(context.connectorDir(spec, 'node_modules', exePath), `npm 包缺少平台二进制: ${exePath}`);
  await copyExecutable(source, context.exePath(spec));
}
