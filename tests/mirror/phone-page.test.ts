import { once } from 'node:events';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { fieldsOf } from '#shared/lib/fields';
import { CARD_ANSWER_HEADER, CARD_HEADER } from '#shared/mirror/protocol';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import { connectDesktop, reportFrame } from '../../dev/cloud/testing/desktop-socket.ts';
import { computer, setUpJourney } from '../support/journey.ts';
import { askOnPhone, openPhone } from '../support/phone.ts';

// The phone page and its cloud, against a scripted computer.
setUpJourney({ app: 'not-started', perTest: true });

const options = [{ label: '本次允许' }, { label: '拒绝' }];
const question = { question_id: 'q#0', question: '助手请求执行 run_command', options, tool_args: { command: 'ls' } };
const CARD = { header: CARD_HEADER, payload: { ask_user_id: 'ask-1', questions: [question] } };

async function connectComputer() {
  const relay = await connectDesktop(computer.development.cloud, 'phoneRelay');
  onTestFinished(() => relay.socket.terminate());
  relay.send({ msgType: 'init', hostname: '书房电脑' });
  const reply = (taskId: unknown, parts: object[], final = false) => {
    const result = { kind: 'artifact-update', append: true, final, artifact: { parts } };
    relay.send({ msgType: 'agent_response', taskId, msgDetail: JSON.stringify({ result }) });
  };
  return { relay, reply };
}

test('a desktop turn streams to the phone, which reads, approves, renames and deletes it', async () => {
  const { relay } = await connectComputer();
  const reports = await connectDesktop(computer.development.cloud, 'conversationReport');
  const phone = await openPhone();
  reports.send(reportFrame('local-1', '先看看文件夹。', false, [CARD]));
  await phone.getByRole('img', { name: '未读' }).waitFor();
  await phone.getByRole('button', { name: '周报' }).click();
  await relay.until('"read_seq":1');
  await phone.getByRole('button', { name: '本次允许' }).click();
  const { interaction } = fieldsOf((await relay.until('selected_options')).payload);
  expect(JSON.stringify(interaction)).toContain(JSON.stringify(CARD_ANSWER_HEADER));
  await phone.getByRole('group', { name: '权限审批' }).waitFor({ state: 'hidden' });
  reports.send(reportFrame('local-1', '周报写好了。', true));
  await phone.getByText('周报写好了。').waitFor();

  await phone.getByRole('button', { name: '重命名' }).click();
  await phone.getByRole('textbox', { name: '话题名称' }).fill('本周周报');
  await phone.getByRole('button', { name: '保存' }).click();
  await relay.until('本周周报');
  await phone.getByRole('button', { name: '删除' }).click();
  await relay.until('"status":"deleted"');
  await phone.getByText('还没有话题').waitFor();
});

test("a phone prompt reaches the computer, whose answer to its card comes back down, and the computer's tasks are listed", async () => {
  const { relay, reply } = await connectComputer();
  const phone = await openPhone();
  await phone.getByRole('button', { name: '新建电脑话题' }).click();
  await askOnPhone(phone, '运行一下');
  const { id, conversationId } = await relay.until('运行一下');
  reply(id, [{ kind: 'data', data: { commands: [CARD] } }]);
  await phone.getByRole('group', { name: '权限审批' }).waitFor();
  const reports = await connectDesktop(computer.development.cloud, 'conversationReport');
  const events = [{ header: CARD_ANSWER_HEADER, payload: { ask_user_id: 'ask-1', answers: [] } }];
  reports.send({ event: 'InvokeRsp', data: { conv_id: conversationId, events } });
  await relay.until(`${String(id)}_hitl_`);
  await phone.getByRole('group', { name: '权限审批' }).waitFor({ state: 'hidden' });
  reply(id, [{ kind: 'text', text: '做完了' }], true);
  await phone.getByText('做完了').waitFor();

  await phone.getByRole('button', { name: '返回' }).click();
  await phone.getByRole('button', { name: '定时任务' }).click();
  const payload = { action: 'list', status: true, ans: { jobs: [{ id: '1', name: '每日简报', enabled: false }] } };
  reply((await relay.until('CronQuery')).id, [{ kind: 'data', data: { commands: [{ payload }] } }]);
  await phone.getByRole('list', { name: '定时任务' }).getByText('每日简报').waitFor();
});

test('a cloud topic of the phone is answered, can be stopped, and is pushed to the computer', async () => {
  const { relay } = await connectComputer();
  const phone = await openPhone();
  await phone.getByRole('button', { name: '新建云端话题' }).click();
  await askOnPhone(phone, '调研行业');
  await phone.getByRole('link', { name: '调研报告.md' }).waitFor();
  await relay.until('调研报告.md');
  await askOnPhone(phone, '慢慢说');
  await phone.getByText('这件事不着急').waitFor({ state: 'attached' });
  await phone.getByRole('button', { name: '停止' }).click();
  await phone.getByText('已停止').waitFor();
});

test("another web page can't act as the phone", async () => {
  const { host } = new URL(computer.development.cloud.phonePage);
  const socket = new WebSocket(`ws://${host}/phone/socket?uid=${ACCOUNTS[0].uid}&key=guess`);
  await expect(once(socket, 'open')).rejects.toThrow('401');
});
