/*
 * Builds the HTML of the sign-in and error pages as plain strings. `signInPage` and `errorPage`
 * each make the content, and `standInPage` wraps it in the shared document with its styles and a
 * notice that the page is simulated. Nothing is stored here: the user's decision travels in the
 * submitted form.
 */
import type { Account } from './accounts.ts';
import { CLIENT } from './client.ts';

/**
 * What each scope means to the user. A scope without an entry is shown under its own name.
 */
const SCOPE_TEXTS: Record<string, string> = {
  openid: '确认你的账号身份',
  profile: '读取你的昵称和头像',
  cloud: '以你的身份使用云端模型和服务',
  skill: '为你安装和运行技能',
};

/**
 * Colours are custom properties, so the dark scheme only has to replace their values. A new rule
 * should use them too, or it will look the same in both schemes.
 */
const STYLE = `
  :root { color-scheme: light dark; --bg: #f3f4f6; --panel: #fff; --border: #e5e7ec; --ink: #1a1f2b; --ink-2: #5a6375;
    --accent: #3566e8; --accent-ink: #fff; --accent-soft: #eaf0ff; }
  @media (prefers-color-scheme: dark) { :root { --bg: #15171c; --panel: #1c1f26; --border: #2c313b; --ink: #e8eaf0;
    --ink-2: #a5adbd; --accent: #7a9cff; --accent-ink: #10131a; --accent-soft: #232d49; } }
  * { box-sizing: border-box; }
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; padding: 24px; background: var(--bg);
    color: var(--ink); font: 14px/1.6 "Noto Sans SC", "Noto Sans CJK SC", "Microsoft YaHei UI", system-ui, sans-serif; }
  main { width: 100%; max-width: 400px; padding: 32px; background: var(--panel); border: 1px solid var(--border);
    border-radius: 16px; box-shadow: 0 4px 16px rgb(20 28 45 / 5%); }
  h1 { margin: 0 0 4px; font-size: 20px; }
  p { margin: 0; color: var(--ink-2); }
  .stand-in { margin-bottom: 16px; padding: 8px 12px; border-radius: 10px; font-size: 12px; background: var(--accent-soft); }
  .account { display: flex; align-items: center; gap: 12px; margin: 24px 0 16px; padding: 12px;
    border: 1px solid var(--border); border-radius: 10px; }
  .avatar { display: grid; place-items: center; width: 40px; height: 40px; border-radius: 50%; font-size: 16px;
    background: var(--accent-soft); color: var(--accent); }
  .account strong { display: block; }
  .account small { color: var(--ink-2); }
  ul { margin: 8px 0 24px; padding-left: 20px; }
  button { width: 100%; height: 40px; margin-top: 8px; border: 1px solid var(--border); border-radius: 10px;
    background: none; color: inherit; font: inherit; cursor: pointer; }
  button.primary { border-color: var(--accent); background: var(--accent); color: var(--accent-ink); }
  button:hover { filter: brightness(1.06); } button:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
`;

/** The consent page for the requested scopes. */
export function signInPage(account: Account, scopes: string[]): string {
  // Escaped because an unknown scope's name goes into the page as it was passed in.
  const scopeItems = scopes.map((scope) => `<li>${escapeHtml(SCOPE_TEXTS[scope] ?? scope)}</li>`).join('');
  // Compares the whole list, so the scopes must come in the same order as in `CLIENT.skillScope`.
  // Any other list counts as the first step.
  const step = scopes.join(' ') === CLIENT.skillScope ? '第 2 步，共 2 步：授权技能' : '第 1 步，共 2 步：授权账号';
  // The form has no `action`, so the browser posts it to the page's own URL, query included. The
  // hidden field sends the account's `sub`, and only the clicked button adds its `choice`:
  // "sign-in", "other-account" or "refuse". Of the user ID, just the first four characters are
  // shown.
  return standInPage(`
    <h1>登录 Quendra 账号</h1>
    <p>PelvoDevu 申请使用你的账号（${step}）</p>
    <form method="post">
      <div class="account">
        <span class="avatar">${account.nickname.slice(0, 1)}</span>
        <span><strong>${account.nickname}</strong><small>${account.uid.slice(0, 4)}****</small></span>
      </div>
      <p>同意后，它可以：</p>
      <ul>${scopeItems}</ul>
      <input type="hidden" name="account" value="${account.sub}">
      <button id="sign-in" class="primary" name="choice" value="sign-in">同意并登录</button>
      <button id="other-account" name="choice" value="other-account">使用其他账号</button>
      <button id="refuse" name="choice" value="refuse">拒绝</button>
    </form>`);
}

/**
 * Takes plain text, not HTML: the message is escaped here, so a caller that escapes it first would
 * show the references literally.
 */
export function errorPage(message: string): string {
  return standInPage(`<h1>无法授权</h1><p>${escapeHtml(message)}</p>`);
}

/**
 * Inserts `content` and `title` as HTML without escaping them, so callers must pass outside text
 * through `escapeHtml` first.
 */
export function standInPage(content: string, title = 'Quendra 账号'): string {
  return `<!doctype html>
<html lang="zh-CN">
<head><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${title}</title>
<style>${STYLE}</style></head>
<body><main><p class="stand-in">这是开发用的模拟页面，账号也是虚构的，不需要密码。</p>${content}</main></body>
</html>`;
}

/**
 * Covers both kinds of quotes, so the result also fits inside a quoted attribute. For example, `"`
 * becomes "&#34;".
 */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
