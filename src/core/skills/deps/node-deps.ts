import { lstat, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { type UserScope, formatError, removePath } from '#core/base';
import { fieldsOf } from '#shared/lib/fields';
import { exists } from '../folders.ts';
import { assertSuccess } from './runner.ts';
import type { SkillDepsScan } from './scan.ts';
import { openDepsStamp } from './stamp.ts';
import { type DepsTools, buildChildEnv } from './tools.ts';

const NPM_REGISTRIES = ['https://registry.npmjs.org', 'https://registry.npmmirror.com'];
const NPM_FETCH_ARGS = ['--fetch-retries=1', '--fetch-timeout=60000'];
const NPM_TIMEOUT_MS = 5 * 60_000;

/** Installs a skill's npm packages into its folder. Returns whether there was anything to do. */
export async function ensureNodeDeps(
  { slug, dir, node }: SkillDepsScan,
  user: UserScope,
  tools: DepsTools,
): Promise<boolean> {
  if (!node) return false;
  const { programs, runner, log } = tools;
  const { root, signal } = user;
  const stamp = openDepsStamp(root);
  const record = fieldsOf((await stamp.read()).skills[slug]);
  if (fieldsOf(record.node).lockHash === node.lockHash && (await exists(join(dir, 'node_modules')))) return false;
  const writeRecord = (installed?: object) =>
    stamp.change((all) => ({ ...all, skills: { ...all.skills, [slug]: { ...record, node: installed } } }));
  // Otherwise the half-filled folder of an interrupted run would pass for the earlier, complete install. The next full
  // scan repeats an install that has no result.
  await writeRecord();
  if (!(await exists(programs.node)) || !(await exists(programs.npmCli))) {
    throw new Error('内置 Node 运行时不可用（安装包缺失 node-win）');
  }
  const command = node.hasLock ? 'ci' : 'install';
  if (!node.hasLock) log.warn(`[skill-deps] ${slug} 缺 package-lock.json，退化 npm install（建议随包带锁）`);

  // Its settings could name a program to run as git, a folder outside to install into, or a server to send the user's
  // variables to.
  await removePath(join(dir, '.npmrc'));
  // npm deletes everything in it, and would do so in a folder elsewhere.
  const packages = join(dir, 'node_modules');
  if ((await lstat(packages).catch(() => undefined))?.isSymbolicLink()) await removePath(packages);

  let failure: unknown;
  for (const registry of NPM_REGISTRIES) {
    log.info(`[skill-deps] ${slug}: npm ${command}（registry=${registry}）…`);
    const args = [
      programs.npmCli,
      command,
      '--omit=dev',
      '--ignore-scripts',
      '--no-audit',
      '--no-fund',
      '--loglevel=error',
      '--registry',
      registry,
      '--replace-registry-host=always',
      // On Windows, npm looks for git in the skill's folder first. This path can't exist, so git dependencies fail.
      '--git',
      join(programs.node, 'none'),
      // A "package.json" above that names the skills as workspaces would take over, with the settings beside it.
      '--no-workspaces',
      ...NPM_FETCH_ARGS,
    ];
    try {
      // A lock file written by npm would change the skill's content, and with it the hash that was just taken.
      const env = {
        ...(await buildChildEnv(tools, registry)),
        ...(!node.hasLock && { npm_config_package_lock: 'false' }),
      };
      assertSuccess('npm', await runner(programs.node, args, { env, cwd: dir, timeoutMs: NPM_TIMEOUT_MS, signal }));
      // npm creates no folder if the skill has no dependencies. Without it, the skill would count as unfinished.
      await mkdir(packages, { recursive: true });
      await writeRecord({ lockHash: node.lockHash, okAt: new Date().toISOString() });
      return true;
    } catch (error) {
      signal.throwIfAborted();
      log.warn(`[skill-deps] ${slug} npm ${command} 失败（registry=${registry}）: ${formatError(error)}`);
      failure = error;
    }
  }
  throw failure;
}
