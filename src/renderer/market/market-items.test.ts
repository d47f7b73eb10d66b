/*
 * Pins down which lines count as numbered headings and how usage counts are labelled.
 */
import { expect, it } from 'vitest';
import { headingOf, usageLabel } from './market-items.ts';

// The fourth case has 31 characters, one over the limit, and no colon to cut at.
it.each([
  ['一、功能介绍', '一、功能介绍'],
  ['  2. 输入：一段 文字', '  2. 输入：'],
  ['3. 既有 空格 又没有冒号', ''],
  [`1.${'长'.repeat(29)}`, ''],
  ['说明：没有编号', ''],
])('takes the heading of %j', (line, heading) => expect(headingOf(line)).toBe(heading));

it.each([
  ['1.2 w', '1.2万次使用'],
  ['8.6K', '8.6K次使用'],
  ['', ''],
])('labels the count %j', (count, label) => expect(usageLabel(count)).toBe(label));
