/*
 * Holds small pages that put a browser and its driver into particular situations, such as late
 * content, frames, very long documents, sign-in and scripts that never end. A page's body is a
 * function of the request and returns only the inner HTML, which web-service.ts wraps in a
 * document. Text taken from the request is escaped here, since the wrapper inserts the body as it
 * is.
 */
import { escapeHtml } from '../sign-in-page.ts';

export interface PageRequest {
  /** The query and the posted form together. */
  fields: URLSearchParams;
  /** The name in the site's sign-in cookie. */
  user?: string;
  /** The address of the pages' folder on another origin. */
  otherOrigin: string;
}

/**
 * Both the title and the body go into the document without escaping, so a title must be plain text
 * that is valid as HTML.
 */
export interface WebPage {
  title: string;
  body(request: PageRequest): string;
}

/**
 * A missing field becomes an empty string. When a name occurs twice the first value counts, which
 * is the query's, because the service puts the query before the posted form.
 */
const field = ({ fields }: PageRequest, name: string) => escapeHtml(fields.get(name) ?? '');

/**
 * With count=3 the item function gets 1, 2 and 3. A missing, zero or non-numeric count falls back,
 * a negative one gives no items, and the total stops at 100,000.
 */
const repeat = ({ fields }: PageRequest, fallback: number, item: (index: number) => string) =>
  Array.from({ length: Math.min(Number(fields.get('count')) || fallback, 100_000) }, (_, index) =>
    item(index + 1),
  ).join('');

/**
 * The service treats the keys slow, deny and account specially by name, so renaming one here would
 * lose its delay, header or sign-in.
 */
export const WEB_PAGES: Record<string, WebPage> = {
  form: {
    title: '活动报名',
    // Browsers leave an unticked checkbox out of the submission, so the result page tests whether
    // "agree" is present and not what its value is.
    body: () => `<form method="post" action="submitted">
      <p><label>姓名 <input id="name" name="name" required></label></p>
      <p><label>密码 <input id="password" name="password" type="password" value="markup-secret"></label></p>
      <p><label for="city">城市</label> <select id="city" name="city">
        <option value="北京">北京</option><option value="上海">上海</option><option value="深圳">深圳</option></select></p>
      <p><label for="note">备注</label> <textarea id="note" name="note"></textarea></p>
      <p><label><input id="agree" name="agree" type="checkbox"> 同意活动须知</label></p>
      <button id="submit">提交</button> <button type="button" disabled>暂存</button></form>`,
  },
  submitted: {
    title: '报名结果',
    // The result appears late, so a client has to wait for it.
    body: (
      request,
    ) => `<template><p id="result">报名成功：${field(request, 'name')}，${field(request, 'city')}，${request.fields.has('agree') ? '已同意' : '未同意'}</p><p>${field(request, 'note')}</p></template>
      <script>setTimeout(() => document.body.append(document.querySelector('template').content), 300)</script>`,
  },
  landmarks: {
    title: '带地标的页面',
    body: () => `<nav role="navigation"><a href="form">报名</a></nav>
      <div role="main" tabindex="-1"><label>搜索 <input type="search"></label>
        <button onclick="document.querySelector('output').textContent = '已点击'"><span role="img" aria-hidden="true">★</span> 收藏</button>
        <div role="tablist"><div role="tab" tabindex="0">概览</div><div role="tab" tabindex="-1">详情</div></div>
        <details><summary>更多</summary>展开的内容</details><div contenteditable aria-label="留言">写点什么</div>
        <button hidden>隐藏的按钮</button><output></output></div>`,
  },
  framed: {
    title: '带框架的页面',
    // The page name is appended directly, so otherOrigin has to end with a slash.
    body: ({ otherOrigin }) => `<iframe title="同源" src="form" width="480" height="360"></iframe>
      <iframe title="跨源" src="${escapeHtml(otherOrigin)}landmarks" width="480" height="360"></iframe>`,
  },
  deny: { title: '不允许嵌入的页面', body: () => '<p>这个页面带有 X-Frame-Options: DENY。</p>' },
  slow: { title: '很慢的页面', body: () => '<p id="loaded">终于加载完了。</p>' },
  long: { title: '很长的页面', body: (request) => repeat(request, 500, (index) => `<p>第 ${index} 行</p>`) },
  many: {
    title: '很多按钮',
    body: (request) =>
      repeat(request, 5000, (index) => `<button onclick="this.textContent = '已点击'">按钮 ${index}</button>`),
  },
  clock: {
    title: '一直在走的页面',
    // The increment turns the output's text into a number and writes it back, so the page changes
    // about ten times a second and never comes to rest.
    body: () =>
      `<output id="ticks">0</output><script>setInterval(() => document.querySelector('output').value++, 100)</script>`,
  },
  account: {
    title: '网站账号',
    // The form has no action and posts to its own address, where the service sets the cookie that
    // supplies user next time.
    body: ({ user }) =>
      user
        ? `<p id="user">已登录：${escapeHtml(user)}</p>`
        : '<form method="post"><label>用户名 <input id="login" name="user"></label> <button>登录</button></form>',
  },
  links: {
    title: '新窗口和下载',
    body: () => `<a id="blank" href="form" target="_blank">新窗口链接</a> <button id="open" onclick="window.open('form')">打开窗口</button>
      <a id="download" href="download">下载文件</a>`,
  },
  alerts: {
    title: '不停弹窗的页面',
    // The timeout lets the load event finish before the endless loop starts.
    body: () => `<script>onload = () => setTimeout(() => { for (;;) alert('又一个弹窗'); })</script>`,
  },
  hang: { title: '卡死的页面', body: () => '<script>onload = () => setTimeout(() => { for (;;); })</script>' },
};
