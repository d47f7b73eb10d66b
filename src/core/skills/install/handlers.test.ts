/*
 * Runs the install handlers on a test user's folder, with the download, the authorization and the
 * agent replaced by stubs. One set of handlers is first denied and then served, after which the
 * skill is disabled and removed.
 */
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { buildPack } from '../../../../dev/cloud/gallery/packs.ts';
import { createUserFolder } from '../testing/user-folder.ts';
import { createInstallHandlers } from './handlers.ts';

test('a denial blocks a market install, while no unavailable check or agent makes a change fail', async () => {
  const folder = createUserFolder();
  const audits: string[] = [];
  // `authorize` reads this variable at each call, so changing it later affects the same handlers.
  let decision = 'deny';
  const { installMarketSkill, setEnabled, uninstall } = createInstallHandlers({
    ...folder,
    user: () => folder.user,
    dialogs: { selectDirectory: async () => null, selectFiles: async () => [] },
    platform: { trash: async () => {} },
    downloader: (_url, file) => writeFile(file, buildPack({ 'SKILL.md': '' })),
    authorize: async () => ({ decision }),
    // The agent's list fails throughout, yet installing, disabling and uninstalling must all
    // succeed.
    listAgentSkills: () => Promise.reject(new Error('down')),
    connectorOfSkill: () => undefined,
    pythonPackages: async () => new Set(),
    onInstalled: () => {},
    log: { ...folder.log, writeAudit: ({ result }) => void audits.push(result) },
  });
  const input = { slug: 'a', name: 'A', packUrl: 'https://h/a' };
  await expect(installMarketSkill(input)).rejects.toThrow('技能安装被安全策略拒绝：未知原因');
  expect(existsSync(join(folder.skillsDir, 'a'))).toBe(false);
  decision = 'unavailable';
  expect(await installMarketSkill(input)).toEqual({ targets: ['rezuvevoviz'] });
  expect(folder.logged()).toContain('安装风控不可用，按放行处理：a');
  // The first pair comes from the denied attempt, the second from the one let through.
  expect(audits).toEqual(['started', 'failed', 'started', 'success']);
  await setEnabled('a', false);
  await uninstall('a');
  expect(existsSync(join(folder.skillsDir, 'a'))).toBe(false);
});
