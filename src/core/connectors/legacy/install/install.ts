/*
 * Installs a connector, or repairs one that is already installed, and returns its new state. The
 * tool is fetched first if it is not ready, then come the skills and the prerequisite, and the
 * state is read after them so that it reflects their work. Without a usable tool the install
 * stops, while the skills that the tool installs and the prerequisite hand back warnings, which
 * are joined into the state.
 */
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { formatError } from '#core/base';
import type { ConnectorDefinition, ConnectorInstallOptions, ConnectorState } from '#shared/connectors/connectors';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { refuse } from '../../errors.ts';
import { installReady } from '../cli.ts';
import type { ServiceContext } from '../context.ts';
import { copyExecutable } from '../files.ts';
import { getState } from '../probes.ts';
import { installBundledSkills, syncSkills } from '../skills/sync.ts';
import { clearSkillTombstones } from '../skills/user-deletions.ts';
import { enableAfterConnect } from '../switches.ts';
import { runDirectDownload } from './direct.ts';
import { runNpmInstall } from './npm.ts';
import { installCltPrereq } from './prerequisite.ts';
import { installSkillDownload, installSkillsViaCli } from './skill-steps.ts';

const NPM_FAILED = 'npm 安装未成功（网络不可达或内置 Node 运行时缺失）';

/** Installing again repairs the skills and the prerequisite, without fetching the tool. */
export async function doInstall(
  context: ServiceContext,
  { id, name }: ConnectorDefinition,
  options?: ConnectorInstallOptions,
): Promise<ConnectorState> {
  const spec = context.specFor(id);
  // The skills go to the user who asked, even if another signs in during the download.
  const { userRoot } = context;
  await clearSkillTombstones(context, spec);
  if (!installReady(context, spec)) await obtainCli(context, spec, name);
  // Skills that are copied after a sign-out would bring back a folder that may have been deleted.
  context.signal.throwIfAborted();
  await installSkillDownload(context, spec);
  const skillsWarning = await installSkillsViaCli(context, spec, userRoot);
  await installBundledSkills(context, spec, userRoot);
  await syncSkills(context, spec, userRoot);
  const prerequisiteWarning = await installCltPrereq(context, spec, options?.cltZipPath);

  const state = await getState(context, id);
  // A connector that needs a sign-in is not switched on here.
  if (spec.loginKind === 'none' && state.bound) await enableAfterConnect(context, id);
  context.emitChanged();
  const warning = [skillsWarning, prerequisiteWarning].filter(Boolean).join(' ');
  return warning ? { ...state, warning } : state;
}

async function obtainCli(context: ServiceContext, spec: ConnectorRuntimeSpec, name: string): Promise<void> {
  const { log, options } = context;
  const folder = context.connectorDir(spec);
  await mkdir(folder, { recursive: true });
  // A spec that has both an npm package and a direct download is installed through npm.
  const isDirect = spec.directDownload && !spec.npmPackage;
  try {
    if (isDirect) await runDirectDownload(context, spec);
    else await (options.npmInstaller ? options.npmInstaller(folder) : runNpmInstall(context, spec));
    // An installer that ends without an error but leaves no ready tool falls through to the
    // bundled copy, just as a failed one does.
    if (installReady(context, spec)) {
      return log.info(`[connector] ${name} CLI ${isDirect ? '已通过直连下载安装' : '已通过 npm 安装'}`);
    }
  } catch (error) {
    log.warn(`[connector] ${isDirect ? '直连下载失败' : 'npm 安装失败'}，尝试内置副本: ${formatError(error)}`);
    // Only the cleanup may have failed, for example because a virus scanner holds a downloaded file.
    if (installReady(context, spec)) return;
  }

  // The fallback below copies a single executable, so a tool that runs on Node ends here.
  if (spec.cliRuntime === 'node') refuse(`${name} CLI 安装失败：${NPM_FAILED}`);
  const copy = context.bundledPath(spec, context.exeName(spec));
  if (!existsSync(copy)) {
    refuse(
      `${name} CLI 安装失败：${spec.npmPackage ? NPM_FAILED : '下载未成功（发布源与镜像均不可达）'}，且无内置副本`,
    );
  }
  await copyExecutable(copy, context.exePath(spec));
  log.info(`[connector] ${name} CLI 已安装（内置副本）`);
}
