/*
 * Checks the notice's wording for a mix of new and replaced skills, and how a long list of names
 * is shortened.
 */
import { expect, it } from 'vitest';
import type { LocalSkillInstallResult, SkillRecord } from '#shared/skills/skills';
import { installNotice } from './install-notice.ts';

const result = (slug: string, isUpdate: boolean, isOldTrashed = false): LocalSkillInstallResult => ({
  slug,
  name: slug,
  description: '',
  isUpdate,
  isOldTrashed,
});

it('says where a replaced skill is, and that the new one is as switched off as it was', () => {
  const listed = [
    { id: '周报', enabled: false },
    { id: '合同', enabled: true },
  ] as SkillRecord[];
  expect(installNotice([result('纪要', false), result('周报', true, true), result('合同', true)], listed)).toBe(
    '「纪要」已安装；「周报」「合同」已更新，替换了原来的同名技能，旧版可到回收站查找；「周报」仍是关闭的',
  );
  // Four names exceed the limit of three, so three are quoted and the total of 4 is given.
  const many = ['一', '二', '三', '四'].map((name) => result(name, false));
  expect(installNotice(many)).toBe('「一」「二」「三」等 4 个技能已安装');
});
