/*
 * Scripts two conversations about office documents, working from the question, the attachments and
 * the results of earlier tool calls. No state is kept between calls: play checks which results are
 * still undefined and returns the next tool call, or a closing text once none is missing. The
 * order of the tools therefore has to match the order in which the results are destructured. A
 * failure is recognised from the text of a result and passed on to the user.
 */
import type { Scene } from './scene.ts';

/** Describes the columns that hold only numbers. */
function totalsOf([header = [], ...lines]: string[][]): string[] {
  const rows = lines.filter((cells) => !cells.some((cell) => /^\s*(?:合计|总计|小计)/.test(cell)));
  // An empty or non-numeric cell becomes NaN and drops its whole column. With rows A 3, B 5 and 合计
  // 8, the last is skipped, so the column gives the sum 8 with B as the highest. On a tie the
  // first row wins.
  return header.flatMap((name, column) => {
    const values = rows.map((row) => Number(row[column] || NaN));
    if (values.length === 0 || values.some(Number.isNaN)) return [];
    const highest = rows[values.indexOf(Math.max(...values))]!;
    return `${name}合计 ${values.reduce((sum, value) => sum + value, 0)}，最高的是${highest[0]}。`;
  });
}

/** Scenes that work on office documents. */
export const DOCUMENT_SCENES: Scene[] = [
  {
    trigger: '做报告',
    shows: '读出附上的 Excel 表格，写成一份 Word 报告',
    play({ files = [], results: [sheet, written] }) {
      const workbook = files.find(({ name }) => /\.xlsx$/i.test(name));
      if (!workbook) return { text: '请先附上一个 .xlsx 表格。' };
      if (sheet === undefined) {
        return { text: '我先读这个表格。', tools: [{ name: 'read_file', args: { path: workbook.path } }] };
      }
      const name = workbook.name.replace(/\.xlsx$/i, '');
      const path = `${name}报告.docx`;
      const rows = sheet.split('\n').map((line) => line.split('\t'));
      // A table needs a header and at least one more line, so a single line is taken for an error
      // message and shown.
      if (rows.length < 2) return { text: `没能做成报告：${sheet}` };
      const totals = totalsOf(rows);
      if (written === undefined) {
        const content = [`# ${name}报告`, ...totals, '以下是全部数据。', sheet].join('\n');
        return { text: '数据有了，我来写报告。', tools: [{ name: 'write_file', args: { path, content } }] };
      }
      if (!written.startsWith('已写入')) return { text: `报告没有写成：${written}` };
      return { text: `报告 **${path}** 已经写好。${totals.join('')}` };
    },
  },
  {
    trigger: '改写',
    shows: '改写在文档编辑器里选取并评论的文字，新文字写在「」里',
    play({ question, elements: [element] = [], results: [instructions, output] }) {
      if (!element) return { text: '请先在文档里选取要改写的文字，再点「评论」。' };
      if (instructions === undefined) return { tools: [{ name: 'use_skill', args: { name: 'workspace-dock' } }] };
      const folder = /^Skill folder: (.+)$/m.exec(instructions)?.[1];
      // The question is searched before the comment, so its 「」 wins if both have one.
      const text = /「(.+?)」/.exec(`${question}${element.comment}`)?.[1] ?? `${element.text}（已核对）`;
      if (output === undefined) {
        const target = `--tab ${element.tabId} --ref "${element.ref}" --expected "${element.text}"`;
        const command = `node "${folder}/scripts/dock-cli.mjs" editor setText ${target} --text "${text}"`;
        return { text: '我在文档里直接改。', tools: [{ name: 'run_command', args: { command } }] };
      }
      if (!output.includes('"ok":true')) return { text: `没有改成：${output}` };
      return { text: `已经改成「${text}」。修改还在编辑器里，请记得保存。` };
    },
  },
];
