/*
 * Sends real HTTP requests to the shared cloud and checks the PlantUML, analytics and model
 * services. The cloud's control object works in both directions: tests set it to change the next
 * answers, and read it to see what the services recorded. A setting therefore has to be made
 * before the request it should affect.
 */
import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { sharedCloud } from './testing/shared-cloud.ts';

const cloud = sharedCloud();
/**
 * This is a function so that cloud() is read inside a running test and not while the module loads.
 */
const address = (name: 'plantUml' | 'modelApi') => cloud().services.zones.prod[name].replace('https:', 'http:');

test('the PlantUML service decodes the standard text encoding', async () => {
  const url = `${address('plantUml')}/svg/SyfFKj2rKt3CoKnELR1Io4ZDoSa70000`;
  expect(await (await fetch(url)).text()).toContain('Bob -&#62; Alice : hello');
  expect((await fetch(`${address('plantUml')}/svg/not-deflated`)).status).toBe(400);
  // The same address succeeded above, so the rejection below can come only from this setting.
  cloud().control.plantUmlAnswer = 'cut';
  await expect(fetch(url)).rejects.toThrow();
});

test('the analytics script reports an event to the configured server', async () => {
  // The beacon is sent without waiting for an answer, so the test has to poll for the report.
  const navigator = { sendBeacon: (url: string, body: string) => void fetch(url, { method: 'POST', body }) };
  const { analytics } = cloud().services.zones.prod;
  const script = await (await fetch(analytics.script.replace('https:', 'http:'))).text();
  const use = `_orvashsdk.setIdsite('site').setOnReportUrl(url).trackEvent({ detail: { cd: { text: 'a&b.txt' } } })`;
  runInNewContext(script + use, { navigator, location: { href: 'app' }, url: analytics.report });
  await expect
    .poll(() => cloud().control.analyticsReports)
    .toMatchObject([{ idsite: 'site', cd: '{"text":"a&b.txt"}' }]);
});

test.each([
  ['请为上面的首条消息生成对话标题：把标题放在 <t> 和 </t> 标记之间', '<t>关于写周报</t>'],
  ['对话内容：\n用户：写周报', '["建议标题一","建议标题二","建议标题三"]'],
  ['当前草稿（待润色）：\n写\n周报\n\n请把润色结果放在 <p> 和 </p> 标记之间', '<p>请帮我：写\n周报</p>'],
  ['给这个定时任务起名', '["资料整理","进展汇总","要点提醒"]'],
])('the auxiliary call %j leaves the controls of turns alone', async (prompt, content) => {
  const path = '/model/v1/chat/completions';
  // The armed 503 would hit an ordinary call to this path. The auxiliary call must still return
  // its content, and the last check expects no recorded request.
  Object.assign(cloud().control, { autoTitles: true, failNext: { [path]: 503 } });
  const messages = [
    { role: 'system', content: '—— 用户首条消息原文 ——\n写周报' },
    { role: 'user', content: prompt },
  ];
  const response = await fetch(`${address('modelApi')}/chat/completions`, {
    method: 'POST',
    headers: { authorization: 'Bearer key' },
    body: JSON.stringify({ messages }),
  });
  expect(await response.json()).toMatchObject({ choices: [{ message: { content } }] });
  expect(cloud().control.requests[path]).toBeUndefined();
});
