import type { KeptSheets, SheetCopy, SheetJobs } from '#shared/workbook/grid/protocol';
import { exportFilters } from '../filters.ts';
import { WorkbookPackage } from '../workbook-package.ts';

const IN_PART_NAMES: [RegExp, string][] = [
  [/comments/, '批注'],
  [/\/pivottables\//, '数据透视表'],
  [/\/tables\//, '套用的表格格式'],
  [/\/externallinks\//, '外部链接（引用其他文件的公式只保留结果）'],
  [/\/connections\.xml|\/querytables\//, '数据连接'],
  [/\/slicers\//, '切片器'],
  [/\/richdata\/|\/cellimages\.xml/, '单元格内的图片'],
  [/vbaproject|\/macrosheets\/|\/dialogsheets\//, '宏'],
  [/^customxml\/|^docprops\/custom/, '自定义属性'],
];
/** What an export itself writes into every sheet. */
const PLAIN_PAGES =
  'orientation="portrait" horizontalDpi="4294967295" verticalDpi="4294967295" scale="100" fitToWidth="1" fitToHeight="1"/>';
const IN_CONTENT: [RegExp, string][] = [
  [/<(?:\w+:)?conditionalFormatting\b/, '条件格式'],
  [/<(?:\w+:)?dataValidation\b/, '数据验证'],
  [/<hyperlink\b/, '超链接'],
  [/<(?:\w+:)?sparklineGroup\b/, '迷你图'],
  // Scripts write the element also without any settings.
  [/<(?:sheet|workbook)Protection\s+\w/, '保护设置'],
  // Some programs store buttons only in the drawing that also holds the comments.
  [/<(?:oleObject|control)\s|\sObjectType="(?!Note")/, '嵌入对象和控件'],
  [/<picture\s/, '工作表背景'],
  [/\soutlineLevel=["'][1-9]/, '行列分组'],
  [/<(?:odd|even|first)(?:Header|Footer)[\s>]/, '页眉页脚'],
  [new RegExp(`<pageSetup\\s(?!${PLAIN_PAGES})|<(?:row|col)Breaks\\s|_xlnm\\.Print_`), '打印设置'],
  [/<rPr>/, '单元格内部分文字的格式'],
  [/<f\s[^<>]*t=["']dataTable/, '模拟运算表（只保留原来的结果）'],
  [/<gradientFill\b|patternType=["'](?:dark|light|medium)/, '渐变和图案填充'],
  [/\sindent=["'][1-9]/, '缩进'],
];

/** Names what the saved file holds and an export doesn't, which takes drawings and filters from the loaded file. */
export function listExportLosses(
  saved: Uint8Array,
  loaded: Uint8Array,
  sheets: KeptSheets,
  copies: SheetCopy[],
): ReturnType<SheetJobs['losses']> {
  const file = new WorkbookPackage(saved);
  const linked = file
    .relationships(file.workbookPart)
    .filter(({ type }) => /\/(?:worksheet|sharedStrings|styles)$/.test(type));
  const legacyDrawings = file.original.names.filter((name) => name.endsWith('.vml'));
  const paths = [file.workbookPart, ...linked.map(({ target }) => target), ...legacyDrawings];
  const parts = paths.map((path) => file.read(path) ?? '');
  const found = (table: [RegExp, string][], texts: string[]) =>
    table.filter(([pattern]) => texts.some((text) => pattern.test(text))).map(([, loss]) => loss);
  const { kept, isLossy } = exportFilters(new WorkbookPackage(loaded), sheets, copies);
  const lostFilters = isLossy ? ['部分筛选（隐藏的行会重新显示）'] : [];
  return {
    losses: [...found(IN_PART_NAMES, file.original.names), ...found(IN_CONTENT, parts), ...lostFilters],
    filters: new Map(Array.from(kept, ([name, { range }]) => [name, range])),
  };
}
