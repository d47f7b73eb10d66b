/*
 * Builds the page of quick actions from a nested table of scene, category and chip. Scenes become
 * columns without items of their own, categories become their subcolumns, and the chips are the
 * items in those.
 */
import { CHIPS_PAGE_TYPE } from '#shared/skills/gallery';
import type { GalleryPage } from './page.ts';

/** Prompts by chip name, category and scene. */
const SCENES: Record<string, Record<string, Record<string, string>>> = {
  devu: {
    文档处理: {
      写工作周报: '根据文件夹里本周修改过的文件，写一份工作周报。',
      提炼要点: '读取文件夹里的文档，每份提炼三条要点。',
      起草通知: '起草一份下周五停电检修的通知。',
    },
    数据整理: {
      汇总表格: '把文件夹里的表格汇总成一张，并说明各列的含义。',
      查找异常: '找出这张表里明显偏高或偏低的数字。',
    },
    日程安排: { 排出本周计划: '问清我手上的事情和期限，帮我排出本周的计划。' },
  },
  code: {
    读懂项目: { 介绍项目结构: '查看这个项目，介绍它的结构和入口。' },
    改进代码: { 审查改动: '审查尚未提交的改动，指出可能的错误。', 补充测试: '为最近改动的函数补充测试。' },
  },
  design: {
    图示: { 画一张流程图: '把报销的步骤画成流程图。' },
    页面: { 做活动页: '做一个单文件的活动报名页。' },
  },
};

export const chipsPage: GalleryPage = {
  pageType: CHIPS_PAGE_TYPE,
  pageName: '快捷指令',
  // Category and chip ids come from positions: 查找异常 is the second chip of the second category in
  // devu, so it gets "chip-devu-1-1". Inserting an entry before others therefore changes their
  // ids.
  columns: () =>
    Object.entries(SCENES).map(([scene, categories]) => ({
      columnId: scene,
      columnName: scene,
      columnIdentifier: scene,
      contents: [],
      subColumns: Object.entries(categories).map(([columnName, chips], category) => ({
        columnId: `${scene}-${category}`,
        columnName,
        contents: Object.entries(chips).map(([title, content], chip) => ({
          contentId: `chip-${scene}-${category}-${chip}`,
          title,
          contentExtendParam: { chip_name: title, content, skills: [{ skill: 'meeting-minutes' }] },
        })),
      })),
    })),
};
