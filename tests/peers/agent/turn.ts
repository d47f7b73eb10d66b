import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Fields } from './frames.ts';
import { JobTable } from './job-table.ts';
import { asksForCommands } from './permissions.ts';
import { type Sessions, now } from './sessions.ts';

/** One turn of a session. What it does depends on words in the question. */
export class Turn {
  readonly #workspace: string;
  readonly #sessions: Sessions;
  readonly #session: string;
  readonly #send: (frame: Fields) => void;
  readonly #stopped = new AbortController();
  /** What waits for the user, by the id that an answer names. */
  readonly #waiting = new Map<string, (answers: Fields[]) => void>();
  /** The request that gets the frames: the question's, then that of the latest answer. */
  #request: string;
  #sequence = 10;

  constructor(workspace: string, sessions: Sessions, session: string, request: string, send: (frame: Fields) => void) {
    this.#workspace = workspace;
    this.#sessions = sessions;
    this.#session = session;
    this.#request = request;
    this.#send = send;
  }

  admit(): void {
    this.#frame({ is_final: false, body: { event_type: 'chat.accepted' } });
  }

  stop(): void {
    this.#stopped.abort();
  }

  /** Returns false if the turn doesn't wait for this answer. */
  resume(request: string, question: string, answers: Fields[]): boolean {
    const resolve = this.#waiting.get(question);
    if (!resolve) return false;
    this.#waiting.delete(question);
    this.#request = request;
    resolve(answers);
    return true;
  }

  async play(params: Fields): Promise<void> {
    const text = String(params.content);
    const folder = String(params.project_dir);
    this.#sessions.record(this.#session, { id: `${this.#request}:user`, role: 'user', content: text });
    this.#sessions.change(this.#session, { last_message_text: text, last_user_message_at: now(), project_dir: folder });
    try {
      await this.#pause();
      const thinking = '先想一想用户要什么。';
      this.#event('chat.reasoning', { content: thinking });
      await this.#pause();
      const answer = await this.#work(text, folder);
      const parts = [
        { type: 'reasoning', thinking },
        { type: 'output_text', text: answer },
      ];
      this.#sessions.record(this.#session, { role: 'assistant', message: { parts } });
      // The last frame need not repeat the answer.
      const result = text.includes('命令') ? {} : { event_type: 'chat.final', message_id: 'm-1', message: { parts } };
      this.#finish({ result });
      void this.#followUp(text, folder);
    } catch (error) {
      if (this.#stopped.signal.aborted) return void this.#confirmStop();
      // The last frame doesn't repeat the error.
      this.#event('chat.error', { error_message: (error as Error).message });
      this.#finish({ result: {} });
    }
  }

  /** The request to stop was answered long before, and the session may be busy with another turn by now. */
  async #confirmStop(): Promise<void> {
    await delay(2500);
    const session_id = this.#session;
    this.#frame({ session_id, is_final: true, status: 'failed', body: { details: { code: ' Cancelled' } } });
  }

  async #work(text: string, folder: string): Promise<string> {
    if (text.includes('出错')) throw new Error('模型没有回答');
    if (text.includes('两条命令')) {
      await Promise.all([this.#runCommand('echo 一'), this.#runCommand('echo 二')]);
      return this.#say('都处理了。');
    }
    if (text.includes('命令'))
      return this.#say((await this.#runCommand('echo 你好')) ? '命令已运行。' : '命令没有运行。');
    if (text.includes('哪种')) return this.#say(`收到：${await this.#askUser()}`);
    if (text.includes('提醒')) {
      const job = { name: '喝水', description: '提醒我喝水', cron_expr: '0 10 * * *', timezone: 'Asia/Shanghai' };
      new JobTable(this.#workspace).add({ ...job, targets: 'web', mode: 'agent', session_id: this.#session });
    }
    if (text.includes('文件')) writeFileSync(join(folder, '周报.txt'), '本周完成三件事。\n');
    if (text.includes('慢慢')) return this.#say('一步一步来，'.repeat(200));
    return this.#say(`这是「${/「(.+?)」/.exec(text)?.[1] ?? '问题'}」的答案。`);
  }

  async #say(text: string): Promise<string> {
    for (const piece of text.match(/.{1,6}/gs) ?? []) {
      this.#event('chat.delta', { text: piece });
      await this.#pause();
    }
    return text;
  }

  /** Returns whether it was allowed. */
  async #runCommand(cmd: string): Promise<boolean> {
    const call = { tool_name: 'bash', tool_id: `call-${this.#sequence}`, input: JSON.stringify({ cmd }) };
    this.#event('chat.tool_call', { tool_call: call });
    this.#sessions.record(this.#session, { role: 'tool', event_type: 'chat.tool_call', tool_call: call });
    let isAllowed = true;
    if (asksForCommands(this.#workspace)) {
      // Names no source and no options. The stream ends here, and the answer's stream goes on.
      const question = { header: '运行命令', question: '可以运行吗？', toolName: 'bash', toolArgs: call.input };
      const answered = this.#ask({ questions: [{ ...question, toolCallId: call.tool_id }] });
      if (this.#waiting.size === 1) setImmediate(() => this.#finish({ result: {} }));
      isAllowed = (await answered)[0]?.selected_options?.toString() !== '拒绝';
    }
    const tool_result = { tool_name: 'bash', tool_call_id: call.tool_id, result: isAllowed ? '你好' : '用户拒绝' };
    const result = { tool_result, status: isAllowed ? 'ok' : 'Failed' };
    this.#event('chat.tool_result', result);
    this.#sessions.record(this.#session, { role: 'tool', event_type: 'chat.tool_result', ...result });
    return isAllowed;
  }

  /** The first stream stays open, and ends after the turn has gone on in the answer's stream. */
  async #askUser(): Promise<string> {
    const first = this.#request;
    const answers = await this.#ask({
      source: 'confirm_interrupt',
      questions: [
        { question: '要哪种格式？', options: [{ value: '表格' }, { value: '文字' }] },
        { question: '包括哪几部分？', multiple: true, options: [{ value: '数据' }, { value: '风险' }] },
      ],
    });
    await this.#pause();
    this.#finish({ result: {} }, first);
    return answers.map((answer) => [answer.selected_options].flat().join('和')).join('，');
  }

  async #ask(data: Fields): Promise<Fields[]> {
    const id = `ask-${this.#session}-${this.#sequence}`;
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, resolve);
      this.#stopped.signal.addEventListener('abort', () => reject(new Error('stopped')));
      this.#event('chat.ask_user_question', { request_id: id, ...data });
    });
  }

  /** Some events come after the end of the turn, when the next one may have begun. */
  async #followUp(text: string, folder: string): Promise<void> {
    await delay(300);
    this.#event('chat.status', { session_id: this.#session, content: '空闲' });
    if (!text.includes('文件')) return;
    const delta = { files: [{ path: join(folder, '周报.txt'), size: '25' }] };
    this.#event('chat.file', { session_id: this.#session, ...delta });
    this.#sessions.record(this.#session, { role: 'assistant', event_type: 'chat.file', payload: { delta } });
  }

  /** Events name their kind beside their data. */
  #event(event_type: string, data: Fields): void {
    this.#frame({ is_final: false, body: { payload: { event_type, ...data } } });
  }

  #finish(body: Fields, request_id = this.#request): void {
    this.#frame({ request_id, is_final: true, body });
  }

  #frame(fields: Fields): void {
    this.#sequence += 10;
    const common = { request_id: this.#request, sequence: this.#sequence, status: 'ok', response_kind: 'e2a.stream' };
    this.#send({ ...common, ...fields });
  }

  #pause(): Promise<void> {
    return delay(60, undefined, { signal: this.#stopped.signal });
  }
}
