import { setTimeout as sleep } from 'node:timers/promises';
import type { Tool } from './tool.ts';

type SimulatedTool = Pick<Tool, 'run' | 'permission' | 'displayName'>;

function returning(output: string): SimulatedTool {
  return { run: async () => ({ output: `（模拟）${output}` }) };
}

/** Tools that only the built-in model's scenes call. They change nothing, so they aren't offered to a real model. */
export const SIMULATED_TOOLS: Record<string, SimulatedTool> = {
  bash: returning('共 3 个文件'),
  download_file: returning('已下载 12 KB'),
  generate_image: returning('已生成 1 张图片'),
  edit_file: returning('已替换 1 处'),
  create_file: returning('已创建'),
  grep: returning('周报.md:3: 销售额增长 12%'),
  read_pdf: returning('这是报告的正文内容。'.repeat(900)),
  web_search: returning('找到 2 条结果'),
  cron_list: returning('没有定时任务'),
  check_calendar: { ...returning('周五下午有空'), displayName: '查看日历' },
  sessions_spawn: {
    async run({ task_description: task, seconds }, { signal }) {
      // Without `seconds` this waits 1 × 1000 ms. Aborting the signal rejects the wait, so a
      // stopped turn doesn't sit out the delay.
      await sleep(Number(seconds ?? 1) * 1000, undefined, { signal });
      return { output: `（模拟）已完成：${String(task)}` };
    },
  },
};
