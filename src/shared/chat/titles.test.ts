import { expect, test } from 'vitest';
import { initialTaskTitle } from './titles.ts';

test.each([
  ['2026年度市场部预算执行情况汇总表_终稿.xlsx 按部门汇总', '2026…表_终稿 按部门汇总'],
  ['写文件：今年第四季度华东区域销售情况.md', '写文件：今年第四…销售情况'],
  ['对比关于第四季度华东区域的报告（领导审阅版）.docx 和 a.docx', '对比关于…审阅版） 和 a.docx'],
  ['请对比一季度.xlsx 二季度.xlsx', '请对比一季度.xlsx 二季度.xlsx'],
  ['整理一季度销售明细.xlsx、二季度销售明细.xlsx', '整理一季度销售明细.xlsx、二季度销售明细.xlsx'],
  ['季度销售明细.xlsx 做成报告', '季度销售明细.xlsx 做成报告'],
])('the title of "%s" shows the request', (text, title) => expect(initialTaskTitle(text)).toBe(title));
