import { readFile, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import type { FileBlock } from '#shared/chat/chat';
import { messagePlainText } from '#shared/chat/turn-deletion';
import { computer, control, page, restartApp, setUpJourney } from '../support/journey.ts';

declare const zarn: ZarnApi;

setUpJourney();

/** Asks in a new cloud conversation, and returns how the turn ended, each time that it did. */
async function runTurn(question: string) {
  const { id, ends } = await page.evaluate(async (text) => {
    await zarn.framework.switch('cloud');
    const conversation = await zarn.chat.createConversation(text, undefined, 'devu');
    const seen: string[] = [];
    await new Promise<void>((resolve) => {
      zarn.chat.onStream((event) => {
        if (event.conversationId !== conversation.id || !['done', 'error', 'aborted'].includes(event.type)) return;
        seen.push(event.type === 'error' ? event.error : event.type);
        resolve();
      });
      // A failed send is pushed as an event too.
      zarn.chat.send(conversation.id, text, { permissionProfile: 'default' }).catch(() => {});
    });
    await zarn.chat.getMessages(conversation.id, 0);
    return { id: conversation.id, ends: seen };
  }, question);
  expect(await page.evaluate(() => zarn.chat.listOpenTurns())).toEqual([]);
  return { id, ends };
}

const messagesOf = (id: string) => page.evaluate((each) => zarn.chat.getMessages(each, 0), id);
const filesOf = async (id: string) =>
  (await messagesOf(id)).flatMap(({ blocks }) => blocks.filter((block): block is FileBlock => block.type === 'file'));

test.each([
  ['inline', '云端重述', '这是改写后的定稿。'],
  ['nested', '云端深层', '深层的帧之后，回答照常继续。'],
  ['mixed', '云端无号结束', '这一轮的结束帧不带任何编号。'],
] as const)('with %s replies, "%s" ends once and is stored once', async (shape, question, answer) => {
  control.cloudAgent.shape = shape;
  const { id, ends } = await runTurn(question);
  expect(ends).toEqual(['done']);
  expect((await messagesOf(id)).map(messagePlainText)).toEqual([question, answer]);
});

test.each([
  ['断线', '云端已断开'],
  ['云端网关错误', '云端服务暂时无法处理'],
  ['云端调用错误', '云端任务执行失败'],
])('"%s" ends once with a readable error', async (question, error) => {
  expect((await runTurn(question)).ends).toEqual([expect.stringContaining(error)]);
});

test('a question is on disk as soon as the send has succeeded', async () => {
  await runTurn('你好');
  const question = '这个问题不能丢';
  await page.evaluate(async (text) => {
    const { id } = await zarn.chat.createConversation(text, undefined, 'devu');
    await zarn.chat.send(id, text, { permissionProfile: 'default' });
  }, question);
  const users = join(computer.dataDir, 'pelvoDevuDebug/users');
  const files = (await readdir(users, { recursive: true })).filter((name) => name.endsWith('cloud-chat.json'));
  const stored = await Promise.all(files.map((name) => readFile(join(users, name), 'utf8')));
  expect(stored.join()).toContain(`"text":"${question}"`);
  await expect.poll(() => page.evaluate(() => zarn.chat.listOpenTurns())).toEqual([]);
});

test('after a refused handshake, the next turn works', async () => {
  control.cloudAgent.nextHandshakes = [401];
  expect((await runTurn('你好')).ends).toEqual(['云端对话连接失败']);
  expect((await runTurn('你好')).ends).toEqual(['done']);
});

test('a turn that is stopped during a silent handshake ends once, and the next turn works', async () => {
  control.cloudAgent.nextHandshakes = ['silent'];
  const handshakes = control.cloudAgent.handshakes.length;
  const stopped = runTurn('慢慢讲');
  await expect.poll(() => control.cloudAgent.handshakes.length).toBe(handshakes + 1);
  await page.evaluate(async () => {
    for (const { conversationId } of await zarn.chat.listOpenTurns()) await zarn.chat.abort(conversationId);
  });
  expect((await stopped).ends[0]).toBe('aborted');
  expect((await runTurn('你好')).ends).toEqual(['done']);
});

test.each([{ duplicate: true }, { reorder: true }, { cutChance: 0.1 }])(
  'with %o, every turn ends once and leaves at most one answer',
  async (fault) => {
    Object.assign(control.cloudAgent, fault);
    for (let turn = 0; turn < 3; turn += 1) {
      const { id, ends } = await runTurn('做一份调研');
      expect(ends).toHaveLength(1);
      expect((await messagesOf(id)).map(({ role }) => role).join()).toMatch(/^user(,assistant)?$/);
    }
    Object.assign(control.cloudAgent, { duplicate: false, reorder: false, cutChance: 0 });
  },
);

test('files of one name stay apart, and a rejected file stays rejected, also after a restart', async () => {
  const [twins, video, rejected] = [await runTurn('云端同名'), await runTurn('云端视频'), await runTurn('云端违规')];
  await restartApp();
  const contents = await Promise.all((await filesOf(twins.id)).map(({ url }) => readFile(url!, 'utf8')));
  expect([contents.length, new Set(contents).size]).toEqual([2, 2]);
  expect(await filesOf(video.id)).toMatchObject([{ url: expect.stringMatching(/cloud-files.*演示\.mp4$/) }]);
  expect(await filesOf(rejected.id)).toMatchObject([{ fileError: 'risk-rejected' }]);
});
