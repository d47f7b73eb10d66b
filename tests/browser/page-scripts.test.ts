/*
 * Runs the scripts that the application injects into web pages, without the application: a plain
 * browser gets small pieces of markup, and the built script text is evaluated in them. One page is
 * shared, and the tests replace its content. Snapshots hand out refs, which the scripts for
 * resolving, reading and setting take in the same document. The picker instead gives a promise
 * that settles when something is clicked or picking is cancelled.
 */
import { tmpdir } from 'node:os';
import type { Browser, Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { CANCEL_PICKER_SCRIPT, buildWebElementPickerScript } from '#shared/browser/picker';
import {
  buildBrowserProbeWaitScript,
  buildBrowserSnapshotScript,
  buildElementTextScript,
  buildResolveRefScript,
  buildSetControlValueScript,
  buildTextScript,
} from '../../src/core/tools/browser/page-scripts.ts';
import type { BrowserSnapshot } from '../../src/core/tools/browser/page/snapshot/snapshot.ts';
import { launchPlainBrowser } from './plain-browser.ts';

let browser: Browser;
let page: Page;

beforeAll(async () => {
  browser = await launchPlainBrowser(tmpdir());
  page = await browser.newPage();
});
afterAll(() => browser.close());

/**
 * Replaces the document before the snapshot, so refs from an earlier test point to nothing. The
 * first listed element gets the ref "e1", which several tests resolve afterwards.
 */
async function snapshot(html: string, max?: number): Promise<BrowserSnapshot> {
  await page.setContent(html);
  return page.evaluate<BrowserSnapshot>(buildBrowserSnapshotScript(max));
}

async function pick(html: string, target: () => Locator): Promise<unknown> {
  await page.setContent(html);
  // Not awaited here, because the promise settles only with the click below.
  const result = page.evaluate<{ element: unknown }>(buildWebElementPickerScript());
  // Clicks near the corner, so that an element with padding is hit itself and not a child of it.
  await target().click({ position: { x: 2, y: 2 } });
  return (await result).element;
}

// The selectors show the order of preference: an id, then an attribute such as href or name, then
// a path. A repeated id serves the first element alone. An id with a long number and a class like
// `a__b` are passed over. Missing from the lists are fields hidden from assistive technology,
// fields that are themselves transparent, a select one pixel wide and the content of closed
// details.
test.each([
  ['<button id="b"><span role="img">★</span></button>', ['#b']],
  ['<div id="m" role="main"><a href="x"><h2>题</h2></a></div>', ['#m', 'a[href="x"]']],
  ['<div id="t" role="tab">页 <input name="a&quot;b"></div>', ['#t', 'input[name="a\\"b"]']],
  ['<p aria-hidden="true"><input></p><input style="opacity:0"><p style="opacity:0"><input id="i"></p>', ['#i']],
  [
    '<p><a id="b" href="">甲</a><a id="b" href="">乙</a>',
    ['#b', 'html > body:nth-of-type(1) > p:nth-of-type(1) > a:nth-of-type(2)'],
  ],
  ['<select style="width:1px;padding:0;border:0;position:absolute"><option>甲</select><input id="i">', ['#i']],
  ['<details><summary id="s">更多</summary><button>藏着</button></details>', ['#s']],
  [
    '<div></div><div class="card a__b"><button id="w-1234567">甲</button></div>',
    ['html > body:nth-of-type(1) > div.card:nth-of-type(2) > button:nth-of-type(1)'],
  ],
])('the snapshot of %s', async (html, selectors) => {
  // Compares the full list, so an element that should not be there fails the test as well.
  expect((await snapshot(html)).elements.map(({ selector }) => selector)).toEqual(selectors);
});

// Describes the first listed element of each markup. A field expected as undefined must carry no
// value: the name of the calendar day already contains its text, and the blank in the empty list
// is not something shown. Native boxes that are hidden take their name from the element that
// stands for them.
test.each([
  [
    'a tick box shown by the element beside it',
    '<input type="checkbox" style="display:none" checked><div style="cursor:pointer">阅读</div>',
    { role: 'checkbox', name: '阅读', checked: true },
  ],
  [
    'a radio button shown by its label',
    '<input type="radio" id="r" hidden><label for="r">女</label>',
    { role: 'radio' },
  ],
  ['the text after a radio button', '密级 <input type="radio">公开 <input type="radio">内部', { near: '公开' }],
  [
    'a label with its text in a slot',
    '<a-box><template shadowrootmode="open"><label><input type="checkbox"><slot></slot></label></template>同意</a-box>',
    { name: '同意' },
  ],
  ['what appears on hovering', '<img role="button" alt="Marker" title="上海仓">', { name: 'Marker', near: '上海仓' }],
  [
    'a day of a calendar with an event',
    '<table><td role="gridcell"><b>11日</b><a href="#">周会</a>',
    { name: '11日周会', container: undefined },
  ],
  [
    'what a field suggests',
    '<input list="cities"><datalist id="cities"><option value="上海"><option value="杭州"></datalist>',
    { suggestions: '上海、杭州' },
  ],
  ["a library's tooltip", '<button data-tooltip="粗体"><svg></svg></button>', { name: '粗体' }],
  [
    'an empty list beside other fields',
    '<p>标签 <span role="combobox" tabindex="0">&nbsp;</span> 日期 <input></p>',
    { role: 'combobox', shown: undefined },
  ],
])('the snapshot describes %s', async (_name, html, description) => {
  expect((await snapshot(html)).elements[0]).toMatchObject(description);
});

test('a field in a table is described by its column and row', async () => {
  const row = (text: string) => `<tr><td>${text}<td><input><td><input><td><a href="#">删</a>`;
  const { elements } = await snapshot(`<table><tr><th>姓名<th>金额<th>日期<th>${row('赵伟')}${row('')}</table>`);
  const fields = elements.filter(({ tag }) => tag === 'input');
  // The second row begins with an empty cell, so its fields are left with the name of their
  // column.
  expect(fields.map(({ near }) => near)).toEqual(['金额 赵伟', '日期 赵伟', '金额', '日期']);
});

test('the entries of a list that a page has put over itself are listed', async () => {
  // The entries have no role and no handler. That the list is positioned over the page is what
  // sets them apart from ordinary text.
  const list = '<div style="position:absolute"><div>市场部</div><div>财务部</div></div>';
  const { elements } = await snapshot(`<button>部门</button>${list}`);
  expect(elements.map(({ name }) => name)).toEqual(['部门', '市场部', '财务部']);
});

test('an online table is read in the order in which it is shown', async () => {
  const cell = (column: number, text: string) => `<span role="gridcell" aria-colindex="${column}">${text}</span>`;
  const row = (index: number, cells: string) => `<div role="row" aria-rowindex="${index}">${cells}</div>`;
  // The markup is out of order on purpose: the cells of the first row start with column 3, row 4
  // comes before row 2, and row 3 is split into two elements. The row and column indexes give the
  // order on screen.
  const { elements } = await snapshot(`<p>门店</p><div role="grid">
    ${row(1, cell(3, '二月') + cell(1, '店名') + cell(2, '一月'))}
    ${row(4, cell(1, '丙') + cell(2, '300'))} ${row(2, cell(1, '甲') + cell(2, '100'))}
    ${row(3, cell(2, '200'))} ${row(3, cell(1, '乙'))}</div><p>完</p>`);
  const shown = ['店名', '一月', '二月', '甲', '100', '乙', '200', '丙', '300'];
  expect(elements.filter(({ role }) => role === 'gridcell').map(({ text }) => text)).toEqual(shown);
  const { text } = await page.evaluate<{ text: string }>(buildTextScript(undefined, 1000));
  // The text has to follow the same order as the snapshot, with the paragraphs before and after
  // the grid in their places.
  expect(text.split(/\s+/)).toEqual(['门店', ...shown, '完']);
});

/**
 * Boxes of this kind have no space between them in the markup, so the gap can be seen only in the
 * layout.
 */
const box = (text: string) => `<span style="display:inline-block;width:60px">${text}</span>`;
test.each([
  ['the cells of a table made of boxes', ['2', '产品2', '37.5'].map(box).join(''), '2\t产品2\t37.5'],
  ['boxes that wrap', `<p style="width:130px">${['甲', '乙', '丙'].map(box).join('')}</p>`, '甲\t乙\t丙'],
  ['a price and its sales', '<b>¥</b><b>129</b><i style="margin:6px">500+人付款</i>', '¥129\t500+人付款'],
  ['a sentence that wraps', '<p style="width:50px;margin:0">一二<b>三四</b><i>五六七</i>八</p>', '一二三四五六七八'],
  ['capitals that come from a style', `<b style="text-transform:uppercase">ok</b>${box('1')}${box('2')}`, 'OK1\t2'],
])('what stands apart on the page stands apart in the text: %s', async (_name, html, text) => {
  // The markup is wrapped in a link, so that the same content can be checked as page text and as
  // the name of an element.
  await page.setContent(`<a href="x" style="display:block">${html}</a>`);
  expect(await page.evaluate(buildTextScript(undefined, 999))).toMatchObject({ text });
  // Removes the first tab, so waiting has to succeed even if the searched text lacks a gap that
  // the page shows.
  expect(await page.evaluate(buildBrowserProbeWaitScript({ text: text.replace('\t', '') }))).toBe(true);
  const { elements } = await page.evaluate<BrowserSnapshot>(buildBrowserSnapshotScript());
  // The name has spaces where the text has tabs. Capitals are ignored because they may come from a
  // style.
  expect(elements[0]!.name!.toUpperCase()).toBe(text.replaceAll('\t', ' '));
});

test('a snapshot is truncated only if an element is left out', async () => {
  expect((await snapshot('<input>'.repeat(3), 3)).truncated).toBe(false);
  // With a limit of three, three fields fit and the fourth is what makes the snapshot truncated.
  expect(await snapshot('<input>'.repeat(4), 3)).toMatchObject({ truncated: true, elements: { length: 3 } });
});

// In the first case the link starts near the end of a line and goes on in the next, so the middle
// of the rectangle around both parts is not on the link. In the second the button is above the
// view, and scrolling it just to the top edge would put it under the header of 80 pixels.
test.each([
  [
    'a link that wraps',
    '<p style="width:300px;font:16px/20px monospace">一二三四五六七八九十一二三四 <a href="#">甲乙丙丁 戊</a></p>',
  ],
  [
    'a button that scrolls to below a fixed header',
    '<header style="position:fixed;top:0;width:100%;height:80px;background:red"></header>' +
      '<p style="height:2000px"></p><button>甲</button><p style="height:2000px"></p><script>scrollTo(0, 3000)</script>',
  ],
])('the point of %s lies on it', async (_name, html) => {
  await snapshot(html);
  const { x, y } = await page.evaluate<{ x: number; y: number }>(buildResolveRefScript('e1'));
  // Asks the browser what a click at this point would hit.
  expect(await page.evaluate(([left, top]) => document.elementFromPoint(left!, top!)?.tagName, [x, y])).toMatch(
    /^(?:A|BUTTON)$/,
  );
});

/**
 * A second row to compare with: what differs between rows tells which part of a row identifies its
 * record.
 */
const NEIGHBOUR = '<li><i>键盘</i><b>199</b><button>参加</button>';
// The last column tells whether the old ref may still be used. A number may change while the words
// that name the record stay, as with a price going from 99 to 89. If rows differ in nothing but a
// number, as with orders 1000 and 1001, that number is the record's sign, and changing it makes
// the ref stale.
test.each([
  ['a time that runs', '距结束 8996 秒', '距结束 8995 秒', '', true],
  ['a clock', '02:10:00', '02:09:59', '', true],
  ['a price', '<i>耳机</i><b>99</b>', '<i>耳机</i><b>89</b>', NEIGHBOUR, true],
  ['progress in the same text', '耳机 已售 45%', '耳机 已售 46%', NEIGHBOUR, true],
  ['another record', '<i>耳机</i><b>99</b>', '<i>鼠标</i><b>99</b>', NEIGHBOUR, false],
  ['another number as its only sign', '订单 1001', '订单 1002', '<li>订单 1000<button>参加</button>', false],
  [
    'another record behind a row number',
    '1<i>耳机</i>',
    '1<i>鼠标</i>',
    '<li>2<i>键盘</i><button>参加</button>',
    false,
  ],
])('whether a row that now shows %s is still the same', async (_name, before, after, neighbour, isSame) => {
  // The later content waits in a template, which is not rendered, so the snapshot sees only the
  // earlier one.
  await snapshot(`<ul><li><span>${before}</span><button>参加</button>${neighbour}</ul><template>${after}</template>`);
  await page.evaluate(() => {
    // Replaces the content of the span and leaves the button element untouched, so the outcome
    // depends on the text of the row.
    document.querySelector('span')!.replaceChildren(document.querySelector('template')!.content);
  });
  const found = await page.evaluate(buildResolveRefScript('e1'));
  expect(found).toMatchObject(isSame ? { tag: 'button' } : { error: 'stale-ref' });
});

test('a button that changes its own text can be clicked again', async () => {
  await snapshot('<button onclick="textContent = \'收起\'">展开</button>');
  await page.click('button');
  // The text changed because of the click itself and there is no row around the button, so the ref
  // stays valid.
  expect(await page.evaluate(buildResolveRefScript('e1'))).toMatchObject({ tag: 'button' });
});

test('checking a box also reaches a page that listens only for clicks', async () => {
  // The title records the events: a click appends 1 and a change appends 2.
  await snapshot('<input type="checkbox" onclick="title += 1" onchange="title += 2">');
  const check = (isChecked: boolean) => page.evaluate(buildSetControlValueScript('e1', String(isChecked)));
  expect(await check(true)).toEqual({ ok: true });
  expect(await page.locator('input').isChecked()).toBe(true);
  await check(false);
  // Checking and unchecking each add "12", so both times there was one click, followed by one
  // change.
  expect(await page.locator('input').getAttribute('title')).toBe('1212');
});

test('the picker describes a link without following it', async () => {
  const html = '<nav id="main"><a href="#a">甲</a><a href="#b" data-x="1">乙</a></nav>';
  expect(await pick(html, () => page.getByText('乙'))).toMatchObject({
    role: 'link',
    selector: 'a[href="#b"]',
    xpath: '//*[@id="main"]/a[2]',
    nearbyText: '甲乙',
    attributes: { href: '#b' },
  });
  // Following the link would have added "#b" to the address.
  expect(page.url()).toBe('about:blank');
});

test('a picked cell is found again among tables that are alike, and after its row has moved', async () => {
  const table = (...amounts: number[]) => {
    const rows = amounts.map((amount) => `<tr class="row"><td>订单${amount}</td><td>${amount}</td></tr>`).join('');
    // Adds a class to whatever the mouse is over, as table libraries do. The nine wrappers give
    // both tables the same deep surroundings.
    return `${'<div>'.repeat(9)}<table onmouseover="event.target.classList.add('cell-row-hover')">${rows}</table>${'</div>'.repeat(9)}`;
  };
  const cell = () => page.getByRole('cell', { name: '7777', exact: true });
  const html = table(1000, 2000) + table(7777, 8888);
  const { ref, selector, xpath } = (await pick(html, cell)) as Record<string, string>;
  await page.mouse.move(0, 0);
  // Undoes the hover, so a selector that was built from the hover class would now match nothing.
  await cell().evaluate((element) => element.classList.remove('cell-row-hover'));
  const texts = (query: string) => page.locator(query).allTextContents();
  // Each query has to match exactly one cell, although the other table has the same structure.
  expect([await texts(`css=${selector}`), await texts(`xpath=${xpath}`)]).toEqual([['7777'], ['7777']]);

  const read = () => page.evaluate(buildElementTextScript(ref!, 100));
  // A new snapshot in between must not take the picked element's ref away.
  await page.evaluate(buildBrowserSnapshotScript());
  // Moves the row behind the one with 8888. The ref follows the element and not its position.
  await cell().evaluate((element) => element.closest('tbody')!.append(element.parentElement!));
  expect(await read()).toMatchObject({ text: '7777' });
  // Removes the cell from the document, so its ref has nothing left to read.
  await cell().evaluate((element) => element.parentElement!.replaceChildren('订单9999'));
  expect(await read()).toMatchObject({ error: 'stale-ref' });
});

test("a form's excerpt has no values", async () => {
  const html = '<form style="padding:9px"><input name="id" value="1"><textarea>2</textarea><svg></svg></form>';
  // The value of the input, the content of the textarea and the drawing are left out, while
  // attributes such as the name stay.
  expect(await pick(html, () => page.locator('form'))).toMatchObject({
    xpath: '/html[1]/body[1]/form[1]',
    htmlExcerpt: '<form style="padding:9px"><input name="id"><textarea></textarea></form>',
  });
});

test('the picker reaches into frames and shadow trees', async () => {
  const inFrame = () => page.frameLocator('iframe').locator('b');
  expect(await pick('<iframe srcdoc="<b>甲</b>"></iframe>', inFrame)).toMatchObject({ frameUrl: 'about:srcdoc' });
  const shadow = '<div id="host"><template shadowrootmode="open"><p><b>乙</b></p></template></div>';
  // In the selector, `>>>` marks the step from the host into its shadow tree; the part after it
  // applies inside that tree.
  expect(await pick(shadow, () => page.locator('b'))).toMatchObject({ selector: '#host >>> p > b:nth-of-type(1)' });
});

test('picking makes the page do nothing, also in a frame of another site', async () => {
  // Writes the name of each event that reaches the button into the title, which therefore stays
  // empty if the picker holds them all back.
  const listen = `for (const type of ['pointerdown', 'mousedown', 'focusin', 'pointerup', 'mouseup', 'click'])
    document.querySelector('button').addEventListener(type, () => document.title += type)`;
  const button = `<button style="all:unset">提交</button>`;
  // The sandbox gives the frame an origin of its own, so a script in the outer page cannot look
  // inside.
  const html = `<input autofocus>${button}<p><iframe sandbox srcdoc='${button}'></iframe></p><script>${listen}</script>`;
  expect(await pick(html, () => page.locator('button'))).toMatchObject({ tagName: 'button' });
  // The field that had the focus before still has it, so picking does not move the focus either.
  expect(await page.evaluate('[document.title, document.activeElement.tagName]')).toEqual(['', 'INPUT']);
  let picked: unknown;
  // The result is stored when it arrives, since the loop below has to go on clicking until then.
  void page.evaluate(buildWebElementPickerScript()).then((result) => (picked = result));
  const box = (await page.locator('iframe').boundingBox())!;
  // The browser learns only with its next picture that the frame takes no clicks now.
  await vi.waitUntil(async () => {
    await page.mouse.click(box.x + 20, box.y + 20);
    return picked;
  });
  // The content of the frame is out of reach, so the description is of the paragraph around it.
  expect(picked).toMatchObject({ element: { tagName: 'p' } });
});

test('cancelling leaves no marks', async () => {
  await page.setContent('<p>甲</p>');
  const result = page.evaluate(buildWebElementPickerScript());
  await page.hover('p');
  // While the mouse is over an element, the picker shows two parts of its own.
  expect(await page.locator('[data-zarn-picker]:visible').count()).toBe(2);
  await page.evaluate(CANCEL_PICKER_SCRIPT);
  // Cancelling settles the pending promise with a status of its own, so whoever waits for a pick
  // is not left hanging.
  expect(await result).toEqual({ status: 'cancelled' });
  // Searches the whole markup, so neither the picker's elements and attributes nor its crosshair
  // cursor may remain.
  expect(await page.content()).not.toMatch(/zarn|crosshair/);
});
