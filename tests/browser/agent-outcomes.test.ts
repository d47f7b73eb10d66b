/*
 * Opens small inline pages in a real browser and checks what the agent's commands reply about
 * them. One browser is started before the tests and disposed of after them, and the tests share it
 * while opening pages of their own. Opening a page gives back `run`, which takes a command, a
 * target (a quoted name, a role or an empty string) and flags, and resolves to the reply as text.
 * Tests either search that text or parse it as JSON, so the wording and field order of replies
 * matter here.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startAgentBrowser } from './agent-browser.ts';

let agent: Awaited<ReturnType<typeof startAgentBrowser>>;

beforeAll(async () => {
  agent = await startAgentBrowser(1.5);
});
afterAll(() => agent.dispose());

/**
 * Takes the first word of the first snapshot line that contains `part`, so it relies on lines that
 * begin with their ref. If no line matches, the lookup throws, which fails the test at that point.
 */
const refIn = (snapshot: string, part: string) =>
  snapshot
    .split('\n')
    .find((line) => line.includes(part))!
    .split(' ', 1)[0]!;

test('on a scaled display, a picture has the size of the page, so that a click hits what it shows', async () => {
  // The page is taller than the view and scrolled, so a picture of the whole document would have
  // another height than the view.
  const run = await agent.open(agent.page('<p style="height: 2000px">图</p><script>scrollTo(0, 500)</script>'));
  const { path } = JSON.parse(await run('screenshot', '', '--out', join(agent.dir, 'page.png'))) as { path: string };
  const picture = await readFile(path);
  // A PNG stores its width at byte 16 and its height at byte 20, both big-endian. On a display
  // scaled by 1.5, a picture in device pixels would be 1536 by 1152, and coordinates read from it
  // would miss their target.
  expect([picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([1024, 768]);
});

test.each([
  ['rows', 'table', 'tr', 'td'],
  ['cards', 'section', 'div', 'span'],
])('a click on %s that now show another record is refused', async (_name, list, row, cell) => {
  // `draw` writes new names into the existing rows and keeps the row and button elements. After
  // the refresh, the button that belonged to record 102 is still in the document but stands in the
  // row of record 103. The doubled backslashes leave an escaped quote in the page's script, where
  // the row markup is itself a quoted string.
  const run = await agent.open(
    agent.page(`<button onclick="draw(['103 赵伟', '102 钱芳', '101 孙娜'])">刷新</button><${list} id="list"></${list}><output></output>
      <script>
        const list = document.querySelector('#list');
        const log = (text) => document.querySelector('output').append(text);
        list.innerHTML = '<${row}><${cell}></${cell}><${cell}><button onclick="log(closest(\\'${row}\\').textContent)">取消</button></${cell}></${row}>'.repeat(3);
        const draw = (names) => names.forEach((name, index) => (list.querySelectorAll('${row}')[index].firstChild.textContent = name));
        draw(['102 钱芳', '101 孙娜', '100 李伟']);
      </script>`),
  );
  const seen = await run('snapshot');
  // The opening bracket starts the description that follows an element's name, so this finds the
  // cancel button of record 102 and not a cell with that text.
  const ref = refIn(seen, '（102 钱芳');
  await run('click', '', '--ref', refIn(seen, '刷新'));
  // Checking only that the element still exists would cancel record 103. The refusal also names
  // the record that is there now.
  expect(await run('click', '', '--ref', ref)).toMatch(/STALE_REF.*103 赵伟/);
  // Found by its description, the button of record 102 is now the one in the second row. The
  // output holds that row alone, which also proves that the refused click did not reach the page.
  await run('click', '（102 钱芳');
  expect(JSON.parse(await run('text', '', '--selector', 'output')).text).toBe('102 钱芳取消');
});

test('each command returns what is there afterwards', async () => {
  // The fields react in their own ways. The first adds each pressed key itself and empties itself
  // on an input event, so text inserted in one go would be lost. The second drops whatever is
  // entered. Returning false on submit keeps the page in place.
  const run = await agent.open(
    agent.page(`<form onsubmit="append('已提交'); return false">
        <input aria-label="金额" onkeypress="value += event.key; return false" oninput="value = ''">
        <input aria-label="编号" oninput="value = ''">
        <input aria-label="密码" type="password">
        <select aria-label="权限" multiple><option selected>执行<option>读<option>写<option disabled>管理</select>
        <label>邮箱 <input required type="email"></label>
        <button>提交</button> <button disabled>审批</button> <button aria-expanded="false" type="button"
          onclick="ariaExpanded = 'true'">更多</button>
      </form>`),
  );
  expect(await run('type', '"金额"', '--text', '-12.5')).toContain('"value":"-12.5"');
  expect(await run('type', '"编号"', '--text', '甲')).toContain('"value":""');
  expect(await run('type', '"密码"', '--text', 'secret')).toContain('"value":"••••••"');
  // The list allows several choices and one was already selected, so choosing another adds to it
  // and the reply lists both.
  expect(await run('select', '"权限"', '--value', '读')).toContain('"value":"执行、读"');
  expect(await run('select', '"权限"', '--value', '管理')).toContain('不能选');
  expect(await run('click', '"审批"')).toContain('已禁用');
  expect(await run('click', '"更多"')).toContain('"state":"expanded"');
  await run('type', '"邮箱"', '--text', '林');
  expect(await run('type', '"邮箱"', '--text', '')).toContain('type 需要 text（不能为空）');
  // Typing an empty text is refused, so a field is emptied with keys. They carry no target and go
  // to the field that was typed into last.
  await run('press', '', '--key', 'ctrl+a');
  expect(await run('press', '', '--key', 'Delete')).toContain('"value":""');
  // A click takes a ref, so a selector is answered with the name of the right parameter instead of
  // being ignored.
  expect(await run('click', '', '--selector', 'button')).toContain('这个操作的参数是 ref');
  await run('type', '"邮箱"', '--text', 'lin');
  expect(await run('press', '', '--key', 'a')).toContain('"value":"lina"');
  // "lina" has no @, so the browser's own validation stops the form and no submit handler runs. Of
  // the browser's message just the @ is matched, after the label of the field.
  const refused = JSON.parse(await run('click', '"提交"')) as { messages: string[]; state: string };
  expect(refused).toMatchObject({ state: 'unknown', messages: [expect.stringMatching(/^邮箱：.*@/)] });
  expect(await run('snapshot')).toMatch(/"邮箱".*不能提交：.*@/);
});

test('the key that the skill advises for dates keeps the typed date and does not send the form', async () => {
  const skill = await readFile(join(import.meta.dirname, '../../resources/skills/in-app-browser/SKILL.md'), 'utf8');
  // The key is read from the skill's text, so the test follows whatever the skill advises. If the
  // sentence loses this shape, the match is null and the destructuring throws.
  const [, key] = /日期框：.*?`press (\w+)`/.exec(skill)!;
  // Some calendars enter today on Enter, others let it send the form, and some drop a typed date when they lose focus.
  const run = await agent.open(
    agent.page(`<form onsubmit="document.body.append('已提交'); return false">
        <input aria-label="开始日期" onkeydown="if (event.key === 'Enter') { value = '2026-12-29'; return false }">
        <input aria-label="结束日期"> <input aria-label="付款日期" onblur="value = ''"> <button>提交</button>
      </form>`),
  );
  // Types a date, presses the advised key without a target and returns the value that the reply to
  // the key press reports.
  const enter = async (name: string) => {
    await run('type', `"${name}"`, '--text', '2027-01-15');
    return (JSON.parse(await run('press', '', '--key', key!)) as { value: string }).value;
  };
  expect(await enter('开始日期')).toBe('2027-01-15');
  expect(await enter('结束日期')).toBe('2027-01-15');
  // This field empties itself when it loses focus. The reply has to show that the date is gone
  // rather than repeat what was typed.
  expect(await enter('付款日期')).toBe('');
  expect(await run('text')).not.toContain('已提交');
});

test('scrolling a frame of another site does not count as having reached the end', async () => {
  // The same server answers under both names, but the browser treats them as different sites, so
  // scripts of the outer page cannot look into the frame.
  const long = agent.page('<p style="height: 9000px">条款</p>').replace('127.0.0.1', 'localhost');
  const run = await agent.open(
    agent.page(`<iframe src="${long}" style="position: fixed; inset: 0; width: 100%; height: 100%"></iframe>`),
  );
  // The outer page does not move, which alone would look like its end. The lookahead also rejects
  // a reply that mentions scrolling after the unknown state.
  expect(await run('scroll', '', '--deltaY', '500')).toMatch(/"state":"unknown"(?!.*scrolled)/);
});

test('neither does scrolling a PDF', async () => {
  const run = await agent.open(`${agent.page('%PDF-1.4')}&type=application/pdf`);
  expect(await run('scroll', '', '--deltaY', '500')).toMatch(/"state":"unknown"(?!.*scrolled)/);
});

test('a field is read by its selector, and a selector that is none is named', async () => {
  const run = await agent.open(agent.page('<input value="3-201">'));
  // An input has no text nodes, so its value has to stand in for its text.
  expect(await run('text', '', '--selector', 'input')).toContain('"text":"3-201"');
  // `:contains` comes from jQuery and is not CSS, so the browser cannot parse this selector.
  expect(await run('text', '', '--selector', 'h2:contains(一)')).toContain('不是有效的 CSS 选择器：h2:contains(一)');
});

test('a new tab says if its page could not be loaded', async () => {
  expect(await agent.run('open', '--url', 'http://127.0.0.1:9/')).toMatch(/页面加载失败 ERR_\w+/);
});

test('a slider has its name and value, and typing does not move it', async () => {
  // The handle sits on a track that reacts to any click, so a click made on the way to typing
  // would leave its mark in the page's text.
  const run = await agent.open(
    agent.page(`<div style="cursor: pointer; width: 200px; height: 20px" onclick="document.body.append('已改变')">
      <div role="slider" tabindex="0" aria-label="折扣" aria-valuenow="20" style="width: 20px; height: 20px"></div></div>`),
  );
  expect(await run('snapshot')).toContain('slider "折扣" = 20');
  expect(await run('type', 'slider "折扣"', '--text', '60')).toContain('滑块');
  expect(await run('text')).not.toContain('已改变');
});

test('a picture waits for a chart that is still growing', async () => {
  // The bar needs 1400 ms to reach 500 pixels; after 700 ms it is 250 pixels wide.
  const run = await agent.open(
    agent.page(`<button onclick="start = performance.now(); grow()">刷新</button><hr id="bar" style="width: 0; margin: 0">
      <script>let start;
        const grow = () => {
          const share = Math.min(1, (performance.now() - start) / 1400);
          bar.style.width = share * 500 + 'px';
          if (share < 1) requestAnimationFrame(grow);
        };</script>`),
  );
  const take = async (name: string) => {
    await run('screenshot', '', '--out', join(agent.dir, name));
    return readFile(join(agent.dir, name));
  };
  await run('click', '"刷新"');
  const first = await take('first.png');
  // The files are equal byte for byte only if the bar had the same width in both, so a first
  // picture taken during the growth would differ.
  expect(first.equals(await take('second.png'))).toBe(true);
});

test('an endless list is scrolled to its end, however slowly it loads', async () => {
  // Starts with five entries and adds five more 1500 ms after a scroll comes within 20 pixels of
  // the end, until there are 20. Scrolls during a load are ignored.
  const run = await agent.open(
    agent.page(`<main></main><script>
      const add = () => document.querySelector('main').insertAdjacentHTML('beforeend', '<p style="height: 300px">商品</p>'.repeat(5));
      let isLoading = false;
      add();
      onscroll = () => {
        if (isLoading || scrollY + innerHeight < document.body.scrollHeight - 20 || document.querySelectorAll('p').length >= 20) return;
        isLoading = true;
        setTimeout(() => { add(); isLoading = false; }, 1500);
      };
    </script>`),
  );
  // Ends at the first scroll that moves nothing. A reply given before a pending load had finished
  // would end the loop early, with fewer than 20 entries.
  while (!(await run('scroll', '', '--deltaY', '5000')).includes('"y":0'));
  const { text } = JSON.parse(await run('text')) as { text: string };
  expect(text.match(/商品/g)).toHaveLength(20);
});

test('what a page says after an action is in the reply, however it says it', async () => {
  const run = await agent.open(
    agent.page(`<input aria-label="账号"><button onclick="hint.textContent = '请先同意协议'">登录</button>
      <button onclick="alert('请输入姓名')">提交</button> <a href="#" onclick="hint.textContent = '已暂存'">暂存</a>
      <button style="pointer-events: none">下一步</button> <p id="hint"></p>
      <b role="alert" style="transition: opacity 0.3s">请选择日期</b>
      <input aria-label="日期" oninput="document.querySelector('b').style.opacity = 0">`),
  );
  // The alert was there before the click and the hint appeared because of it; both are expected,
  // the alert first.
  expect(JSON.parse(await run('click', '"登录"'))).toMatchObject({ messages: ['请选择日期', '请先同意协议'] });
  expect(await run('click', '"暂存"')).toContain('"已暂存"');
  expect(await run('click', '"下一步"')).toContain('已禁用');
  // The alert fades out over 0.3 seconds and stays in the document, so the reply has to come after
  // the transition and leave out transparent text.
  expect(await run('type', '"日期"', '--text', '明天')).not.toContain('请选择日期');
  expect(await run('click', '"提交"')).toContain('"notice":"页面弹出过提示：请输入姓名"');
  // The text of the dialog is told once, with the action that caused it, and not repeated later.
  expect(await run('snapshot')).not.toContain('请输入姓名');
});

test('what the server answers for a moment after the reply is told with the next one', async () => {
  // The message exists from 700 to 2500 ms after the click. The clock changes every 200 ms, so the
  // page never becomes quiet.
  const run = await agent.open(
    agent.page(`<button onclick="setTimeout(() => (hint.textContent = '余额不足'), 700); setTimeout(() => hint.remove(), 2500)">付款</button>
      <p id="hint"></p><p id="clock"></p><script>setInterval(() => (clock.textContent = '还剩 ' + Date.now() + ' 秒'), 200)</script>`),
  );
  expect(await run('click', '"付款"')).not.toContain('余额不足');
  // The line has to end right after the message, so the texts of the ticking clock must not be
  // listed with it.
  await expect.poll(() => run('snapshot')).toContain('页面短暂显示过：余额不足\n');
});

test('a list that the page draws itself shows its choices, which only a click changes', async () => {
  // The choice stands in a span beside the input, whose own value is empty. Pressing Delete in the
  // empty input removes the choice.
  const run = await agent.open(
    agent.page(`<div style="border: 1px solid"><span id="chosen">甲组</span><input role="combobox" aria-label="小组"
        aria-expanded="false" onkeydown="if (event.key === 'Delete' && !value) chosen.textContent = ''"></div>
      <input aria-label="手机">`),
  );
  expect(await run('click', '"小组"')).toContain('"value":"甲组"');
  expect(await run('select', '"小组"', '--value', '乙组')).toContain('不是原生列表');
  expect(await run('check', '"手机"', '--checked', 'true')).toContain('不是勾选框');
  // Typing must not clear the field with Delete first, as that would erase the choice although the
  // text is meant as a search.
  await run('type', '"小组"', '--text', '乙');
  expect(await run('text')).toContain('甲组');
});

test('radio buttons are named by the text behind them, and text in shadow trees is read', async () => {
  const run = await agent.open(
    agent.page(`<table><tr><td>性别：<td><input type="radio" name="a">男<input type="radio" name="a">女</table><div id="host"></div>
      <script>host.attachShadow({ mode: 'open' }).innerHTML = '<style>p { margin: 0 }</style><p>接收通知</p>'</script>`),
  );
  expect(await run('snapshot')).toMatch(/radio "" （男）.*\n.*radio "" （女）/);
  // The end anchor also proves that the style rule in the shadow tree is not read as text.
  expect(JSON.parse(await run('text')).text).toMatch(/^性别：\t男\t女\s+接收通知$/);
});

test('what a frame says after a click is in the reply, and the code of a picture is no text', async () => {
  // The second frame shows an SVG from a blob URL. It has the origin of the page, so its document
  // can be read, including the text of its style element.
  const run = await agent.open(
    agent.page(`<iframe srcdoc="<button onclick='hint.textContent = &quot;请先选择部门&quot;'>提交</button><p id='hint'></p>"></iframe>
      <iframe id="chart"></iframe>
      <script>
        const picture = '<svg xmlns="http://www.w3.org/2000/svg"><style>.bar { fill: red }</style></svg>';
        chart.src = URL.createObjectURL(new Blob([picture], { type: 'image/svg+xml' }));
      </script>`),
  );
  expect(JSON.parse(await run('click', '"提交"'))).toMatchObject({ messages: ['请先选择部门'] });
  expect(JSON.parse(await run('text')).text).not.toContain('fill');
});

test('an editor that consists of an editable frame is listed as a text field', async () => {
  const run = await agent.open(
    agent.page(`<iframe id="editor"></iframe><script>editor.contentDocument.designMode = 'on'</script>`),
  );
  // The editor has no name, so its role alone is the target.
  expect(await run('type', 'textbox', '--text', '正文')).toContain('"value":"正文"');
  expect(await run('text')).toContain('正文');
});

test('a page still takes clicks after links to other programs', async () => {
  // The listener on the window runs after the click has passed through the page and adds a mark if
  // something cancelled the default action.
  const run = await agent.open(
    agent.page(`<a href="tel:10086">电话</a> <a href="mailto:lin@example.com"><b>邮件</b></a> <p></p>
      <button onclick="document.querySelector('p').append('到')">签到</button>
      <script>addEventListener('click', (event) => document.querySelector('p').append(event.defaultPrevented ? '拦' : ''))</script>`),
  );
  await run('click', '"电话"');
  await run('click', '"邮件"');
  await run('click', '"签到"');
  // Both links had their default action cancelled, which gives two marks. The button adds its own
  // character and no mark, so ordinary clicks are left alone.
  expect(JSON.parse(await run('text', '', '--selector', 'p')).text).toBe('拦拦到');
});
