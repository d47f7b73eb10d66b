/*
 * Maps trigger words to scripted turns that cover ordinary replies, file deliveries and endings
 * that a client has to cope with. A scene drives the turn it is given: it says text, reports
 * steps, sends files and usually closes with a final frame. Some leave that out on purpose and
 * send a raw frame, fail or wait for the abort instead. The file scenes differ mainly in the
 * delivery attached to the same report.
 */
import { once } from 'node:events';
import { REJECTED_FILE } from '../safety.ts';
import { deeplyNestedFrame } from '../socket-endpoint.ts';
import type { CloudTurn } from './cloud-turn.ts';
import type { Delivery, ReplyFile } from './reply-files.ts';

const REPORT: ReplyFile = {
  name: '调研报告.md',
  mimeType: 'text/markdown',
  body: '# 调研报告\n\n行业近三年平均增长 12%。\n',
};
const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mM0TXvxHwAFJAKEbzK1TQAAAABJRU5ErkJggg==';
const REFERENCES = [
  { title: '行业年度报告', source: '示例研究院', url: 'https://research.example/annual' },
  { title: '市场规模统计', source: '示例数据网', url: 'https://data.example/market' },
];

type Play = (turn: CloudTurn) => void | Promise<void>;

/**
 * Builds a scene that sends one text, then the files in the given order, then the final frame.
 */
function sendsFiles(...files: ReplyFile[]): Play {
  return async (turn) => {
    await turn.say({ text: '文件已经准备好了。' });
    for (const file of files) turn.file(file);
    turn.finish();
  };
}

const sendsReport = (delivery: Delivery) => sendsFiles({ ...REPORT, delivery });

/** Scenes that only the cloud agent has, by the word that selects them. Each one ends its turn itself, or never. */
export const CLOUD_SCENES: Record<string, Play> = {
  async 调研(turn) {
    turn.status('正在查找资料');
    await turn.say({ thinking: '先查资料，再写成报告。', text: '我先查一下资料。' });
    turn.step('web_search', { query: '行业增长率' }, () => '找到 2 条结果', '搜索资料');
    turn.references(REFERENCES);
    await turn.say({ text: '\n\n行业近三年平均增长 **12%**，详情见报告。' });
    turn.file(REPORT);
    turn.finish();
  },
  云端文件: sendsReport('plain'),
  云端分块: sendsReport('chunked'),
  云端跳转: sendsReport('redirect'),
  云端半截: sendsReport('cut'),
  云端重试: sendsReport('flaky'),
  云端禁止: sendsReport(403),
  云端过期: sendsReport(410),
  云端坏文件: sendsReport(500),
  云端同名: sendsFiles(REPORT, { ...REPORT, body: '# 另一份调研报告\n' }),
  云端违规: sendsFiles({ ...REPORT, name: `${REJECTED_FILE}.md` }),
  云端图片: sendsFiles({ name: '封面.png', mimeType: 'image/png', body: Buffer.from(PIXEL, 'base64') }),
  云端视频: sendsFiles({ name: '演示.mp4', mimeType: 'video/mp4', body: '\0\0\0\x10ftypmp42\0\0\0\0' }),
  云端缺链接(turn) {
    // Built by hand instead of with `turn.file`, which would publish the file and add its URL.
    turn.parts([{ kind: 'file', file: { name: REPORT.name, mimeType: REPORT.mimeType } }]);
    turn.finish();
  },
  云端重述(turn) {
    // Each text replaces the one before it. The third repeats the second unchanged, and the last
    // shares no beginning with them, so appending only the difference wouldn't work.
    for (const text of ['初稿', '初稿还在写', '初稿还在写', '这是改写后的定稿。']) {
      turn.parts([{ kind: 'text', text }], { append: false });
    }
    turn.finish();
  },
  async 云端沉默(turn) {
    // Resolves on the abort, so the run ends without an error and without a final frame.
    await once(turn.signal, 'abort');
  },
  async 云端网关错误(turn) {
    await turn.say({ text: '正在处理。' });
    const { sessionId, taskId } = turn.request;
    // An output without `raw` gets nothing here. A scheduled task then ends with its default
    // error.
    turn.output.raw?.({ sessionId, taskId, errorCode: '50301', errorMessage: '云端沙箱暂时不可用' });
  },
  async 云端调用错误(turn) {
    await turn.say({ text: '正在处理。' });
    turn.output.fail(-32603, '云端任务执行失败');
  },
  async 云端无号结束(turn) {
    await turn.say({ text: '这一轮的结束帧不带任何编号。' });
    turn.output.raw?.({ isFinal: true });
  },
  async 云端迟到(turn) {
    await turn.say({ text: '等你停止之后我还会再说一句。' });
    await once(turn.signal, 'abort');
    // Sending doesn't check the signal, so this final frame still goes out after the cancellation.
    turn.parts([{ kind: 'text', text: '这句话来迟了。' }], { final: true });
  },
  async 云端深层(turn) {
    turn.output.raw?.(deeplyNestedFrame());
    await turn.say({ text: '深层的帧之后，回答照常继续。' });
    turn.finish();
  },
};
