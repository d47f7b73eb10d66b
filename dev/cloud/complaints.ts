/*
 * Serves a self-contained complaint form and collects what it submits. The form posts the same
 * body twice: first as a check, which is answered but not stored, and then for real, which appends
 * it to the complaints list in the control object. Whoever holds that object can read there what
 * arrived.
 */
import { type CloudModule, readJson, requestUrl, sendHtml, sendJson } from './http.ts';
import { defineService, type ServiceDeps } from './service.ts';

/**
 * The page path is also published as the app's service address, and the submit path is built into
 * the page's script, so a change here reaches both sides.
 */
const COMPLAINT_PATHS = {
  page: '/h5/complaints',
  submit: '/api/v2/h5/complaints/submit',
};

export interface ComplaintControl {
  /** The bodies of the submitted complaints. */
  complaints: Record<string, unknown>[];
}

/** Serves the page for reporting an answer, which the app embeds in its window. */
export const complaintService = defineService({
  control: (): ComplaintControl => ({ complaints: [] }),
  addresses: ({ http }) => ({ complainCenter: http + COMPLAINT_PATHS.page }),
  create: createComplaintCentre,
});

function createComplaintCentre({ control }: ServiceDeps<ComplaintControl>): CloudModule {
  return {
    async handle(request, response) {
      const { pathname, searchParams } = requestUrl(request);
      if (pathname === COMPLAINT_PATHS.page) {
        sendHtml(response, PAGE);
        return true;
      }
      // Returning false lets the next module try the request. This happens before the body is
      // read, so that module finds the stream untouched.
      if (pathname !== COMPLAINT_PATHS.submit) return false;
      const complaint = await readJson(request);
      // The mere presence of the check parameter marks a trial run, whatever its value. One
      // successful submission in the page thus arrives as two requests but leaves one entry.
      if (!searchParams.has('check')) control.complaints.push(complaint);
      // The trial and the real submission get the same answer, and the page looks only at the HTTP
      // status.
      sendJson(response, 200, { code: '0' });
      return true;
    },
  };
}

/**
 * The script needs the embedding window to provide complainJSInterface before it runs. Its
 * complainAddInfo returns a JSON string in which dialogCardMore is again a JSON string, and
 * afterSubmit is told of the success. A description that is blank after trimming stops the
 * submission before any request. The draft is saved on each input and removed only after the real
 * submission succeeded, so a failed check or a lost connection keeps the text. Because this is a
 * template literal, a backtick or a dollar sign before an opening brace would have to be escaped
 * in the markup.
 */
const PAGE = `<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>举报中心</title>
<style>
  :root { color-scheme: light dark; --bg: #fff; --sunken: #f7f8fa; --border: #e5e7ec; --ink: #1a1f2b; --ink-2: #5a6375;
    --accent: #3566e8; --accent-ink: #fff; --danger: #cc3b35; }
  @media (prefers-color-scheme: dark) { :root { --bg: #1c1f26; --sunken: #232730; --border: #2c313b; --ink: #e8eaf0;
    --ink-2: #a5adbd; --accent: #7a9cff; --accent-ink: #10131a; --danger: #f0827c; } }
  * { box-sizing: border-box; scrollbar-width: thin; }
  body { margin: 0; padding: 20px 24px 32px; background: var(--bg); color: var(--ink);
    font: 14px/1.6 "Noto Sans SC", "Noto Sans CJK SC", "Microsoft YaHei UI", system-ui, sans-serif; }
  h2 { margin: 20px 0 8px; font-size: 14px; } h2:first-child { margin-top: 0; }
  blockquote { margin: 0; padding: 12px; max-height: 160px; overflow: auto; border-radius: 10px;
    background: var(--sunken); color: var(--ink-2); white-space: pre-wrap; overflow-wrap: anywhere; }
  label { display: flex; gap: 8px; align-items: center; padding: 6px 0; cursor: pointer; }
  textarea { width: 100%; height: 120px; padding: 12px; border: 1px solid var(--border); border-radius: 10px;
    background: var(--bg); color: inherit; font: inherit; resize: none; }
  textarea:focus { outline: 2px solid var(--accent); outline-offset: -1px; }
  button { position: sticky; bottom: 12px; width: 100%; height: 40px; margin-top: 16px; border: 0; border-radius: 10px; background: var(--accent);
    color: var(--accent-ink); font: inherit; cursor: pointer; }
  p { color: var(--ink-2); } #fault { color: var(--danger); } a { color: var(--accent); }
</style>
</head>
<body>
<form>
  <h2>举报的内容</h2><blockquote id="content"></blockquote>
  <h2>举报原因</h2>
  <label><input type="radio" name="reason" value="1" checked>内容不准确或有误导</label>
  <label><input type="radio" name="reason" value="2">违法违规</label>
  <label><input type="radio" name="reason" value="3">侵犯隐私或权益</label>
  <label><input type="radio" name="reason" value="4">色情低俗</label>
  <label><input type="radio" name="reason" value="5">其他</label>
  <h2>补充说明</h2><textarea id="description" placeholder="请描述问题，便于我们核实"></textarea>
  <p id="fault"></p>
  <button id="submit">提交举报</button>
  <p>提交即表示你已阅读<a href="https://quendra.example/complaints/rules" target="_self">《举报须知》</a></p>
</form>
<script>
  const host = window.complainJSInterface;
  const info = JSON.parse(host.complainAddInfo());
  const field = (id) => document.getElementById(id);
  const card = JSON.parse(info.additionalContext?.dialogCardMore ?? '{}');
  field('content').textContent = card.content ?? '没有附带内容';
  const description = field('description');
  description.value = localStorage.getItem('draft') ?? '';
  description.oninput = () => localStorage.setItem('draft', description.value);

  const address = '${COMPLAINT_PATHS.submit}';
  const check = (body) => new Promise((resolve, reject) => {
    const request = new XMLHttpRequest();
    request.open('POST', address + '?check=1');
    request.onload = () => (request.status === 200 ? resolve() : reject(new Error('暂时不能举报，请稍后再试')));
    request.onerror = () => reject(new Error('网络异常，请重试'));
    request.send(body);
  });
  document.forms[0].onsubmit = async (event) => {
    event.preventDefault();
    const reasonType = new FormData(event.target).get('reason');
    const complaint = { appId: info.appId, reasonType, content: card.content, complainDesc: description.value };
    const body = JSON.stringify(complaint);
    try {
      if (!description.value.trim()) throw new Error('请先填写补充说明');
      await check(body);
      const answer = await fetch(address, { method: 'POST', body });
      if (!answer.ok) throw new Error('提交失败，请重试');
      localStorage.removeItem('draft');
      host.afterSubmit(JSON.stringify({ reasonType }));
    } catch (error) {
      field('fault').textContent = error.message;
    }
  };
</script>
</body>
</html>`;
