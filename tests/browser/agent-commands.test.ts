/*
 * Drives pages in a real browser through the skill's command line client, and checks what the
 * client prints. The tests share one `agent`, started once because it brings up a browser and
 * servers, while each test opens tabs of its own. An element is named by part of its snapshot
 * line, and the command waits until such a line appears, so a click that opens a list needs no
 * separate wait before the next click. An empty element name sends the command to the tab as a
 * whole. Results are read back from replies, snapshots or the page's text.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startAgentBrowser } from './agent-browser.ts';

let agent: Awaited<ReturnType<typeof startAgentBrowser>>;

beforeAll(async () => {
  agent = await startAgentBrowser();
});
afterAll(() => agent.dispose());

test('a form made with Ant Design is filled in and submitted', async () => {
  const run = await agent.open(agent.web('antd'));
  await run('type', 'textbox "申请人"', '--text', '林晓');
  await run('click', 'combobox "城市"');
  // No role is given, so the first snapshot line with this quoted name is used, whatever kind of
  // element the library builds its options from.
  await run('click', '"上海市"');
  await run('click', 'combobox "大区"');
  await run('click', '"华东"');
  await run('click', 'menuitemcheckbox "上海"');
  await run('type', 'textbox "出发日期"', '--text', '2027-01-05');
  // Without an element the key goes to whatever has the focus, here the date field that was just
  // typed into.
  await run('press', '', '--key', 'Enter');
  await run('type', 'spinbutton "天数"', '--text', '3');
  for (const name of ['radio "高铁"', 'checkbox "住宿"', 'switch "加急"'])
    await run('check', name, '--checked', 'true');
  const filled = await run('snapshot');
  // A snapshot shows the labels that a user sees, such as `华东 / 上海`, while the submitted form
  // below holds the codes `east` and `sh`.
  for (const part of ['= 上海市', '= 华东 / 上海', '"高铁" [checked]', '"飞机" [unchecked]', '"加急" [checked]']) {
    expect(filled).toContain(part);
  }
  await run('click', 'button "提交申请"');
  expect(JSON.parse(await run('text', '', '--selector', 'output')).text).toBe(
    '提交成功：{"name":"林晓","city":"310000","region":["east","sh"],"date":"2027-01-05","days":3,"transport":"高铁","needs":["住宿"],"urgent":true}',
  );
});

test('a form made with Element Plus is filled in and submitted', async () => {
  const run = await agent.open(agent.web('element'));
  await run('click', 'combobox "城市"');
  await run('click', 'option "上海市"');
  await run('click', '"大区"');
  await run('click', 'menuitem "华东"');
  await run('click', 'menuitem "杭州"');
  await run('click', 'combobox "日期"');
  // Day 15 occurs once on a calendar sheet of six weeks, whereas a low or high number may also
  // belong to a neighbouring month. The month depends on the day of the run, so the pattern below
  // leaves it open.
  await run('click', 'td "15"');
  for (const name of ['switch "线上活动"', 'checkbox "团建"', 'radio "个人"'])
    await run('check', name, '--checked', 'true');
  await run('click', 'button "登记"');
  expect(JSON.parse(await run('text', '', '--selector', 'output')).text).toMatch(
    /"city":"310000","region":\["east","hz"\],"date":"\d{4}-\d\d-15","online":true,"kinds":\["团建"\],"payer":"个人"/,
  );
});

test('a row of a table is edited, and what its dialog covers is not clicked', async () => {
  const run = await agent.open(agent.web('antd-table'));
  // The text in brackets is the row around the element. It tells this row's edit control from
  // those of the other rows.
  await run('click', '（钱芳 财务部 1377 编辑）');
  // The row's dialog is open now and lies over the page buttons. The reply has to say that the
  // button is covered and that no click was made.
  expect(await run('click', 'button "页 2"')).toMatch(/挡住.*没有点击/);
  await run('type', 'textbox "金额"', '--text', '2048');
  await run('click', '"确 定"');
  // The command is sent only once a snapshot has a cell with 2048, so this also waits for the
  // table to take over the new amount.
  expect(await run('hover', 'td "2048"')).toContain('"ok":true');
});

test('the pages of a table are turned, and all its rows are collected', async () => {
  const run = await agent.open(agent.web('antd-table'));
  // A set, so a row that is read twice counts once and cannot hide a missing one. With 8 rows on a
  // full page, three pages give 8 + 8 + 7 = 23.
  const people = new Set<string>();
  for (let page = 1; page <= 3; page += 1) {
    await run('click', `"页 ${page}"`);
    const { text } = JSON.parse(await run('text', '', '--selector', 'tbody')) as { text: string };
    // Matches a name, a department ending in `部` and an amount, such as `钱芳 财务部 1377`.
    for (const [row] of text.matchAll(/\S+\s+\S+部\s+\d+/g)) people.add(row);
  }
  expect(people.size).toBe(23);
});

test('a table is sorted by a column', async () => {
  const run = await agent.open(agent.web('antd-table'));
  await run('click', '"金额"');
  const { text } = JSON.parse(await run('text', '', '--selector', 'tbody')) as { text: string };
  const amounts = Array.from(text.matchAll(/部\s+(\d+)/g), ([, amount]) => Number(amount));
  // Checked before the order, because an empty list would pass as sorted.
  expect(amounts).toHaveLength(8);
  expect(amounts).toEqual(amounts.toSorted((a, b) => a - b));
});

test('what a form refuses is read and put right', async () => {
  const run = await agent.open(agent.web('antd'));
  await run('type', 'textbox "申请人"', '--text', '林晓');
  await run('click', 'button "提交申请"');
  // The messages appear some time after the click. Waiting for the first one lets the next line
  // read the other without polling.
  await run('wait', '', '--text', '请选择城市');
  expect(await run('text')).toContain('请选择日期');
  await run('click', 'combobox "城市"');
  await run('click', '"杭州市"');
  await run('type', 'textbox "出发日期"', '--text', '2027-03-01');
  await run('press', '', '--key', 'Enter');
  await run('click', 'button "提交申请"');
  await run('wait', '', '--text', '提交成功');
});

test('a cell of an online table is edited', async () => {
  const run = await agent.open(agent.web('grid'));
  expect(await run('type', 'td "1377"', '--text', '2048')).toContain('"value":"2048"');
  await run('press', '', '--key', 'Enter');
  // The reply is compared as raw JSON, so quotes inside the output are escaped. The start of the
  // following row is included to show that the amount ends its row and that the next row is still
  // in place.
  expect(await run('text', '', '--selector', 'output')).toContain('\\"财务部\\",\\"2048\\"],[\\"孙娜\\"');
});

test('commands that arrive together are carried out one by one, and each reply is about its own field', async () => {
  const names = ['姓名', '公司', '电话', '地址'];
  const run = await agent.open(agent.page(names.map((name) => `<p><input aria-label="${name}"></p>`).join('')));
  // Takes the reference at the start of each textbox line. They come in page order, so `refs[2]`
  // belongs to `names[2]`.
  const refs = (await run('snapshot')).match(/^e\d+(?= textbox)/gm)!;
  // An explicit reference with an empty element name skips the search by snapshot, so the four
  // commands really start together.
  const type = (name: string, index: number) => run('type', '', '--ref', refs[index]!, '--text', `${name}的内容`);
  const replies = await Promise.all(names.map(type));
  // `Promise.all` keeps the order of the names, so a reply that reports another command's field
  // shows up as a wrong value here.
  expect(replies.map((reply) => (JSON.parse(reply) as { value: string }).value)).toEqual(
    names.map((name) => `${name}的内容`),
  );
  const filled = await run('snapshot');
  for (const name of names) expect(filled).toMatch(new RegExp(`"${name}".* = ${name}的内容`));
});

test('typing replaces the text of a field whose page moves the caret meanwhile', async () => {
  // At the first Delete key the page drops the selection and puts the caret at 9, which is cut to
  // the end of the four characters. Delete then removes nothing, and typing on regardless would
  // leave `13772048`. The handler removes itself, so a second attempt can succeed.
  const moveCaret = `if (event.key === 'Delete') { onkeydown = null; setSelectionRange(9, 9); }`;
  const run = await agent.open(agent.page(`<input aria-label="数量" value="1377" onkeydown="${moveCaret}">`));
  expect(await run('type', '"数量"', '--text', '2048')).toContain('"value":"2048"');
});

test('an article is written and formatted in an editor that is a frame', async () => {
  const run = await agent.open(agent.web('editor'));
  await run('type', 'textbox "Rich Text Area"', '--text', '第一季度\n总结');
  // Selects back to the start of the current line only. Bold therefore applies to the second
  // paragraph and leaves the first one plain, as the last expectation requires.
  await run('press', '', '--key', 'shift+Home');
  await run('click', 'button "Bold"');
  expect(await run('snapshot')).toMatch(/button "Bold" \[checked\]/);
  await run('click', 'button "发布"');
  expect(await run('text', '', '--selector', 'output')).toContain('<p>第一季度</p> <p><strong>总结</strong></p>');
});

test.each([
  ['a field without any room', '<textarea aria-label="代码" style="width: 1px; border: 0; padding: 0"></textarea>'],
  [
    'a field that is cut off',
    '<div style="width: 3px; height: 0; overflow: hidden"><textarea aria-label="代码" cols="200"></textarea></div>',
  ],
  ['no field', '<div role="textbox" aria-label="代码" tabindex="0" style="position: absolute; height: 1px"></div>'],
])('the text of a code editor that receives it in %s is replaced as a whole', async (_name, receiver) => {
  // Imitates a code editor that keeps its text in a variable and draws only the last two lines,
  // 100 ms late. After `if (a) {`, `b();` and `}` are entered, the page shows just the last two,
  // so the full text cannot be read from what is drawn. Copying returns it, but only after Ctrl+A,
  // and the next other key ends that selection. A receiver that is no textarea gets an
  // `EditContext`, which lets it take text input without being a field.
  const run = await agent.open(
    agent.page(`<div style="width: 300px">${receiver}<pre></pre></div><script>
      const [receiver, lines] = ['[aria-label]', 'pre'].map((selector) => document.querySelector(selector));
      if (!receiver.matches('textarea')) receiver.editContext = new EditContext();
      let [text, isAll] = ['旧的\\n内容', false];
      const draw = () => { lines.textContent = text.split('\\n').slice(-2).join('\\n'); };
      const replace = (added) => { text = (isAll ? '' : text) + added; isAll = false; setTimeout(draw, 100); };
      lines.parentElement.onclick = () => receiver.focus();
      receiver.onkeydown = ({ key, ctrlKey }) => {
        if (ctrlKey && key === 'a') isAll = true;
        else if (key === 'Delete' && isAll) replace('');
        else isAll = false;
      };
      receiver.oncopy = ({ clipboardData }) => { clipboardData.setData('text/plain', isAll ? text : ''); return false; };
      receiver.onpaste = ({ clipboardData }) => { replace(clipboardData.getData('text')); return false; };
      draw();
    </script>`),
  );
  // A text of three lines is followed by a shorter one, so anything left of the first would show
  // in the second reply. Appending then has to give `c();c();`.
  const [old, code] = ['if (a) {\n  b();\n}', 'c();'];
  expect(JSON.parse(await run('type', '代码', '--text', old))).toMatchObject({ value: old });
  expect(JSON.parse(await run('type', '代码', '--text', code))).toMatchObject({ value: code });
  expect(JSON.parse(await run('type', '代码', '--text', code, '--append', 'true'))).toMatchObject({
    value: code + code,
  });
});

test('tasks are told apart and ticked off', async () => {
  const run = await agent.open(agent.web('todo'));
  // The checkbox itself has no name, hence the empty quotes, and only the text of its row
  // identifies it.
  await run('check', 'checkbox "" （写周报）', '--checked', 'true');
  // `[^]*` also matches line breaks, so this checks two lines in their order: the neighbouring
  // task must have stayed unchecked.
  expect(await run('snapshot')).toMatch(/（订会议室） \[unchecked\][^]*（写周报） \[checked\]/);
  await run('check', 'checkbox "全部完成"', '--checked', 'true');
  expect(await run('text')).toContain('还剩 0 项');
});

test('a task is added to a list, and another one deleted', async () => {
  const run = await agent.open(agent.web('todo'));
  await run('type', '"要做什么？"', '--text', '寄合同');
  await run('press', '', '--key', 'Enter');
  // The pointer is placed on the task first, as a user would do to bring up its delete button.
  await run('hover', '（买咖啡）');
  // The bracket is left open on purpose: the row's text may go on after the task's name, and a
  // closed bracket would demand that it ends there.
  await run('click', 'button "" （买咖啡');
  expect(JSON.parse(await run('text', '', '--selector', '.todo-list')).text.split(/\s+/)).toEqual([
    '订会议室',
    '写周报',
    '寄合同',
  ]);
});

test('frames of other sites and shadow trees can be used', async () => {
  const framed = await agent.open(agent.web('framed'));
  await framed('click', 'button "★ 收藏"');
  expect(await framed('text')).toContain('已点击');
  // The button lies in the shadow tree, while its label `确定` is slotted in from outside. The click
  // replaces the slot with `好`, so the new name comes from inside the shadow tree.
  const shadow = `<my-box><template shadowrootmode="open"><button onclick="textContent = '好'"><slot></slot></button></template>确定</my-box>`;
  const boxed = await agent.open(agent.page(shadow));
  await boxed('click', 'button "确定"');
  expect(await boxed('snapshot')).toContain('button "好"');
});

test('a frame from another host of the same company can be used', async () => {
  // Only the first occurrence is replaced, which is the host of the address itself. Browsers
  // resolve names under `localhost` to the local machine, so both hosts reach the same server and
  // yet are different origins.
  const on = (host: string, html: string) => agent.page(html).replace('127.0.0.1', `${host}.company.localhost`);
  const form = on('office', `<button onclick="textContent = '已批准'">批准</button>`);
  const run = await agent.open(on('portal', `<iframe src="${form}"></iframe>`));
  await run('click', 'button "批准"');
  expect(await run('text')).toContain('已批准');
});

test('fields are set by what the user sees, and a field that takes no text says so', async () => {
  const run = await agent.open(
    agent.page(`<label>省市 <select><option value="1">北京市<option value="310000">上海市</select></label>
      <label>日期 <input type="date" id="day"></label> <label>部门 <input disabled></label> <label>来源 <input readonly></label>`),
  );
  // The choice is given by its visible label, not by its value `310000`.
  await run('select', '"省市"', '--value', '上海市');
  expect(await run('snapshot')).toContain('listbox "省市" = 上海市');
  // A choice that does not exist is answered with the ones that do, so the caller can correct
  // itself from the reply alone.
  expect(await run('select', '"省市"', '--value', '火星')).toContain('可选：北京市、上海市');
  expect(await run('type', '"日期"', '--text', '1月5日')).toContain('要写成 2026-01-31');
  await run('type', '"日期"', '--text', '2027-01-05');
  // With `--selectors` the line also ends in a CSS selector, here `#day` from the field's id.
  expect(await run('snapshot', '', '--selectors', 'true')).toContain('"日期" = 2027-01-05 #day');
  expect(await run('type', '"部门"', '--text', '研发')).toContain('已禁用');
  expect(await run('type', '"来源"', '--text', '官网')).toContain('只读');
  // A list takes no typed text, and the reply has to name the command that does work.
  expect(await run('type', '"省市"', '--text', '上海市')).toContain('用 select');
});

test('fields of older systems are filled in: read by key, shown on a click, and with lists that look like text', async () => {
  // The date field notes its value on keyup and goes back to that note on Enter, so text entered
  // without key events would turn into `今天`. The select is an almost invisible pixel beside a
  // plain input. One cell becomes a date field when clicked, the other becomes a text field 200 ms
  // later and only at the first click. The department field is read-only and is filled from a list
  // that a click uncovers.
  const run = await agent.open(
    agent.page(`<p>签订日期 <input onkeyup="this.dataset.date = value" onkeydown="if (key(event)) value = dataset.date ?? '今天'">
      <p>标签 <select style="position: absolute; width: 1px; height: 1px; opacity: 0"><option>已盖章</select><input>
      <table><tr><td onclick="if (!firstChild.type) innerHTML = '<input type=date value=2026-12-08>'">入库
        <td onclick="setTimeout(() => { innerHTML = '<input autofocus>'; firstChild.focus(); }, 200); onclick = null">出库</table>
      <p>部门 <input readonly onclick="choices.hidden = false"></p><div id="choices" hidden style="position: absolute; z-index: 9">
        <div onclick="document.querySelector('[readonly]').value = textContent">财务部</div><div>研发部</div></div>
      <script>const key = (event) => event.key === 'Enter'</script>`),
  );
  await run('type', '（签订日期）', '--text', '2027-01-15');
  // Makes the page restore the field from what keyup noted. The snapshot below shows the date only
  // if the keys were seen.
  await run('press', '', '--key', 'Enter');
  expect(await run('type', 'td "入库"', '--text', '2027-02-01')).toContain('"value":"2027-02-01"');
  expect(await run('type', 'td "出库"', '--text', '没有')).toContain('"value":"没有"');
  await run('click', '（部门）');
  await run('click', 'div "财务部"');
  const filled = await run('snapshot');
  for (const part of ['（签订日期） = 2027-01-15', 'textbox "" （标签）', '（部门） = 财务部'])
    expect(filled).toContain(part);
});

test('icons are told apart by their names and rows', async () => {
  const row = (name: string) => `<tr><td>${name}<td><button><i class="icon-edit"></i></button>
    <button onclick="closest('tr').remove()"><svg width="9" height="9"><use href="#icon-delete"></use></svg></button>`;
  const run = await agent.open(agent.page(`<table>${row('客户甲')}${row('客户乙')}</table>`));
  // Neither button has a name, so the row and the icon identify it. The icon's name comes from the
  // reference `#icon-delete` inside the drawing.
  await run('click', '（客户乙） <icon-delete>');
  // The lookahead spans line breaks: the first customer must remain, with the second one nowhere
  // after it.
  expect(await run('text')).toMatch(/客户甲(?![^]*客户乙)/);
});

test('the results in a search dialog with the role of a button can be opened', async () => {
  // The option lies inside an element with the button role and contains the link that does the
  // work. The click has to reach that link, not stop at one of the elements around it.
  const run = await agent.open(
    agent.page(`<div role="button"><input aria-label="搜索"><ul role="listbox"><li role="option">
      <a style="display: block" href="javascript:document.body.append('已打开')">超时</a></ul></div>`),
  );
  await run('click', 'option "超时"');
  expect(await run('text')).toContain('已打开');
});

test('a long page is scrolled in its middle, and a snapshot begins with what is in view', async () => {
  // The fixed menu at the left scrolls on its own and is 3000 pixels high. The distance of 20,000
  // expected below can only come from the page itself, so the wheel has to act on the middle and
  // not on the menu.
  const run = await agent.open(
    agent.page(`<title>公告</title><nav style="position: fixed; inset: 0 auto 0 0; width: 150px; overflow: auto">
      <div style="height: 3000px">菜单</div></nav><main style="margin-left: 200px"></main><script>document.querySelector('main').innerHTML =
        Array.from({ length: 900 }, (_, index) => '<p><a href="#">第 ' + index + ' 条通知公告</a></p>').join('')</script>`),
  );
  expect(await run('scroll', '', '--deltaY', '20000')).toContain('"scrolled":{"x":0,"y":20000}');
  const seen = await run('snapshot');
  expect(Buffer.byteLength(seen)).toBeLessThan(10_000);
  // The first notice listed must be one far down the page. If none is found, `Number(undefined)`
  // is NaN and the comparison fails as well.
  expect(Number(/第 (\d+) 条/.exec(seen)?.[1])).toBeGreaterThan(300);
  await run('scroll', '', '--deltaY', '90000');
  // The step before went to the end of the page, so there is nothing left to scroll, and the reply
  // reports the distance moved, not the one asked for.
  expect(await run('scroll', '', '--deltaY', '500')).toContain('"scrolled":{"x":0,"y":0}');
});

test('a question of the page is reported at once, with its text', async () => {
  const run = await agent.open(agent.page(`<button onclick="textContent = confirm('确定删除吗？')">删除</button>`));
  // `confirm` holds up the page's script until it is answered, so the reply has to come while the
  // click handler is still running. The question stays open for the commands that follow.
  expect(await run('click', '"删除"')).toContain('确定删除吗？');
  for (const command of ['snapshot', 'text', 'screenshot']) {
    const start = Date.now();
    expect(await run(command)).toContain('确定删除吗？');
    // Without the question, each would wait for ten seconds.
    expect(Date.now() - start).toBeLessThan(9000);
  }
});

test('refused downloads and requests for a file are reported', async () => {
  const run = await agent.open(
    agent.page(`<a href="${agent.web('download')}">报表</a> <input type="file" aria-label="附件">`),
  );
  // The download may begin only after the click's reply.
  expect((await run('click', '"报表"')) + (await run('snapshot'))).toContain('不能下载文件');
  // The notice may come with the click's reply or with the next command, so both outputs are
  // joined before they are searched.
  expect((await run('click', '"附件"')) + (await run('snapshot'))).toContain('请用户');
  expect(await run('navigate', '', '--url', agent.web('download'))).toContain('不能下载文件');
});

test('navigate reloads an address with a fragment, and succeeds on a page that can be used while it loads', async () => {
  // Going to the same address with a fragment normally just moves within the loaded page, which
  // would keep the typed text. The field is filled first so that a real reload can be told from
  // such a move.
  const url = `${agent.page('<input aria-label="备注">')}#/list`;
  const run = await agent.open(url);
  await run('type', '"备注"', '--text', '旧');
  await run('navigate', '', '--url', url);
  expect(await run('snapshot')).not.toContain('旧');
  // The site leaves `/blocked` unanswered, so the picture keeps the page from finishing its load.
  // The command has to succeed without waiting for that.
  const slow = agent.page('<p>可以用了</p><img src="/blocked">');
  expect(await run('navigate', '', '--url', slow)).toContain('"ok":true');
  expect(await run('text')).toContain('可以用了');
});

/**
 * Matches the notice that a local file may not be read, provided that it also names a `private`
 * file.
 */
const UNREADABLE = /不能读取的本地文件.*private/;

test.each([
  ['a link', '<a href="private.html">工资</a>'],
  ['a link to a new window', '<a href="private.html" target="_blank">工资</a>'],
  ['a new window', '<button onclick="open().location = `private.html`">工资</button>'],
  ['a picture', '<button onclick="picture.src = `private.svg`">工资</button><img id="picture">'],
  ['a frame', '<button onclick="frame.src = `private.html`">工资</button><iframe id="frame"></iframe>'],
  ['a web frame', '<button onclick="frame.src = `private.html`">工资</button><iframe id="frame" src="WEB"></iframe>'],
])('the agent can neither read nor operate a local page that shows it a closed file in %s', async (place, html) => {
  // Only this file is written. The picture case asks for `private.svg`, which does not exist, so
  // its refusal rests on the address and not on any content.
  await agent.write('private.html', '工资 9000');
  // Both files lie in the same directory, so the relative links lead to the closed one. `WEB` is
  // replaced by a page of the local site, which covers a frame that moves from the web to a file.
  const page = `<h1>报告</h1>${html.replace('WEB', agent.web('form'))}`;
  const run = await agent.visit(await agent.write(`${place}.html`, page));
  // The page is readable until it shows the closed file, so the refusals below come from the click
  // and not from the page itself.
  expect(await run('text')).toContain('报告');
  await run('click', '工资');
  // The file may open only after the click's reply, hence the polling. From then on reading,
  // screenshots, state and key presses all have to be refused.
  await expect.poll(() => run('text')).toMatch(UNREADABLE);
  for (const command of ['snapshot', 'screenshot', 'state']) expect(await run(command)).toMatch(UNREADABLE);
  expect(await run('press', '', '--key', 'Tab')).toMatch(UNREADABLE);
});

test('the agent can leave a closed file, and does not read it when the page goes back', async () => {
  // `visit` opens the file as the user does, which is allowed. It is the reading by the agent that
  // has to be refused.
  const run = await agent.visit(await agent.write('private.html', '工资 9000'));
  expect(await run('text')).toMatch(UNREADABLE);
  await run('navigate', '', '--url', agent.page('<button onclick="history.back()">返回</button>'));
  expect(await run('text')).toContain('返回');
  // The page itself goes back through its history, so the closed file returns without a `navigate`
  // command that could have been checked for its address.
  await run('click', '返回');
  await expect.poll(() => run('text')).toMatch(UNREADABLE);
});
