/*
 * Builds the skill market page from a fixed list of skills, followed by as many generated ones as
 * the control asks for. Each skill becomes a column name with an item, and groupColumns gathers
 * these into columns. Listed skills are also published as packs, and their items carry the pack's
 * URL and signature. Generated skills go through the same function without a context and have
 * neither.
 */
import { PAGE_TYPE } from '#shared/skills/gallery';
import type { PackFiles } from './packs.ts';
import { type GalleryPage, groupColumns, type PageContext, signatureInfo } from './page.ts';

interface MarketSkill {
  slug: string;
  title: string;
  column: string;
  icon?: string;
  summary: string;
  installs: string;
  examples: string[];
  /** The body of "SKILL.md". The market shows it as the introduction. */
  instructions: string;
  files?: PackFiles;
}

/**
 * Source text of a script that goes into a pack. The doubled backslashes become single ones in the
 * written file, so its pattern reads \r?\n. A column is printed only if each value is a finite
 * number: the header "region,sales" with rows "north,2" and "south,3" prints just "sales 5".
 */
const COLUMN_TOTALS = `import { readFileSync } from 'node:fs';

const [header, ...rows] = readFileSync(process.argv[2], 'utf8').trim().split(/\\r?\\n/).map((line) => line.split(','));
header.forEach((name, column) => {
  const values = rows.map((row) => Number(row[column]));
  if (values.every(Number.isFinite)) console.log(name, values.reduce((sum, value) => sum + value, 0));
});
`;

const SKILLS: MarketSkill[] = [
  {
    slug: 'meeting-minutes',
    title: '会议纪要',
    column: '办公',
    summary: '把零散的会议笔记整理成纪要，列出每个待办的负责人和日期。',
    installs: '1.2W',
    examples: ['把今天的周会笔记整理成纪要', '从这段对话里找出所有决定'],
    instructions: `一、纪要的结构
1. 结论：先写结论，每条一句话。
2. 待办：每项写明负责人和期限，笔记里没有的标“待定”。

二、注意事项
只写笔记里有的内容，不推测发言人的意图。`,
  },
  {
    slug: 'folder-tidy',
    title: '文件夹整理',
    column: '办公',
    summary: '按类型、日期或内容给文件分类和改名，动手之前先给出计划。',
    installs: '2.9K',
    examples: ['按年份整理这个文件夹'],
    instructions: '先列出文件夹，用表格给出“原名 → 新位置”的计划。用户同意后再移动；不删除、不覆盖任何文件。',
  },
  {
    slug: 'pelvodevu-computer-use-win',
    title: '电脑操作',
    column: '办公',
    summary: '查看屏幕并操作本机的应用。',
    installs: '860',
    examples: [],
    instructions: '每次操作之前先说明要做什么；没有可用的桌面工具时，改为给出手动操作的步骤。',
  },
  {
    slug: 'official-polish',
    title: '公文润色',
    column: '写作',
    icon: '✒️',
    summary: '按公文的格式和语气修改文稿，逐条说明改了什么。',
    installs: '3.1K',
    examples: ['润色这份放假通知'],
    instructions: '保留原意和所有数字。去掉口语和重复，一段只说一件事。先给出改后的全文，再逐条列出改动和理由。',
  },
  {
    slug: 'contract-review',
    title: '合同审阅',
    column: '写作',
    summary: '找出付款、违约和保密条款里的风险，并给出修改建议。',
    installs: '1.8K',
    examples: ['审阅这份采购合同的付款条款'],
    instructions:
      '依次检查主体、付款、交付、违约、保密和争议解决。每个风险引用原文，标出高、中、低，并给出替换的措辞。',
  },
  {
    slug: 'table-analysis',
    title: '表格分析',
    column: '数据',
    summary: '汇总和比较 CSV 表格里的数据，写出结论。',
    installs: '8.4K',
    examples: ['汇总各地区的销售额'],
    instructions:
      '先读表头和前几行。用 node 运行技能文件夹里的 scripts/totals.mjs 文件名 得到各列合计，不要心算。结论在前，数据在后。',
    files: { 'scripts/totals.mjs': COLUMN_TOTALS },
  },
  {
    slug: 'commit-message',
    title: '提交说明',
    column: '开发',
    summary: '读取暂存的改动，写出清楚的提交说明。',
    installs: '640',
    examples: ['为暂存的改动写提交说明'],
    instructions: '运行 git diff --staged。标题用一句话说改了什么，正文说明原因。不要替用户提交。',
  },
];

export const skillPage: GalleryPage = {
  pageType: PAGE_TYPE,
  pageName: '技能市场',
  columns(context) {
    // The count is read on each call, so a changed control shows in the next result.
    const generated = Array.from({ length: context.control.extraSkills }, (_, index) => generatedSkill(index + 1));
    return groupColumns([
      ...SKILLS.map((skill) => entry(skill, context)),
      // Without packs, since signing a thousand would slow down every query.
      ...generated.map((skill) => entry(skill)),
    ]);
  },
};

function generatedSkill(number: number): MarketSkill {
  // The remainder cycles through the list: with seven skills, number 1 copies index 1, number 7
  // index 0 and number 8 index 1 again. The copy keeps its model's column, so generated skills add
  // no columns, while the new slug keeps the content ids distinct.
  const model = SKILLS[number % SKILLS.length]!;
  return { ...model, slug: `sample-${number}`, title: `${model.title} ${number}` };
}

function entry(skill: MarketSkill, context?: PageContext) {
  // Without a context, pack is undefined, and so are packUrl and extendInfo below. The callback
  // leaves the choice of version to publish.
  const pack = context?.publish(skill.slug, (version) => skillFiles(skill, version));
  const item = {
    contentId: `content-${skill.slug}`,
    title: skill.title,
    subTitle: skill.summary,
    contentExtendParam: {
      skillId: skill.slug,
      skillName: skill.title,
      skillDesc: skill.instructions,
      skillIcon: skill.icon,
      developerName: '官方',
      skillSource: [{ name: 'PelvoDevu', value: 'official' }],
      examples: skill.examples.map((zh) => ({ zh })),
      packUrl: pack?.url,
      installCount: skill.installs,
      supportInstall: 'true',
      supportDelete: 'true',
    },
    extendInfo: pack && signatureInfo(pack, 'skillSignature'),
  };
  return { column: skill.column, item };
}

function skillFiles({ slug, summary, instructions, files }: MarketSkill, version: number): PackFiles {
  // The version appears both here and in the last line of the body, so version 2 differs from
  // version 1 in its content too. Extra files are spread last below, so one named "SKILL.md" would
  // replace the generated text.
  const frontMatter = `---\nname: ${slug}\ndescription: ${summary}\nversion: ${version}.0.0\n---`;
  return { 'SKILL.md': `${frontMatter}\n${instructions}\n\n（第 ${version} 版）\n`, ...files };
}
