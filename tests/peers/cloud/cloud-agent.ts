/*
 * Answers the application's cloud socket from memory. Each incoming frame is a cancellation, a
 * query about jobs or memory files, or a question, and `connect` sends it down one of these paths.
 * A question gets a scripted series of frames in varying shapes, while a query reads or changes
 * the stored jobs, runs and files and gets one answer followed by an end frame. All sockets share
 * this state, and tests read its public lists.
 */
import { randomUUID } from 'node:crypto';
import type { WebSocket } from 'ws';
import { STEP } from './names.ts';
import { send } from './server.ts';
import type { Item } from './topics.ts';

interface Part {
  kind: string;
  text?: string;
  data?: { events?: Item<MemoryQuery | CronQuery>[] };
}

interface Frame {
  id: string;
  sessionId: string;
  method: 'message/stream' | 'tasks/cancel';
  params: { message: { parts: Part[] } };
}

interface MemoryQuery {
  action: string;
  params: { body: { fileName: string; content?: string } };
}

/**
 * Each action reads its own part of `params`: `list` the offset, `add` the job and `update` the
 * patch.
 */
interface CronQuery {
  action: string;
  jobId?: string;
  params: { offset: number; job: object; patch: object };
}

interface Job {
  id: string;
  name?: string;
  state: object;
}

/** The cloud agent: turns, the scheduled tasks of the cloud computer and its memory files, over one kind of socket. */
export class CloudAgentPeer {
  readonly #fileUrl: () => string;
  readonly #files = new Map<string, string>();
  readonly jobs: Job[] = [];
  readonly runs: { jobId: string; ts: number; status: string; name?: string }[] = [];
  readonly cancelled: string[] = [];

  /** `fileUrl` is the address of the file that a turn returns if it is asked for one. */
  constructor(fileUrl: () => string) {
    this.#fileUrl = fileUrl;
  }

  /**
   * An arrow function in a field keeps `this` when the method is handed over by itself, as
   * `startCloudPeers` does.
   */
  readonly connect = (socket: WebSocket): void => {
    socket.on('message', (text) => {
      const frame = JSON.parse(String(text)) as Frame;
      if (frame.method === 'tasks/cancel') {
        this.cancelled.push(frame.id);
        send(socket, { id: frame.id, result: artifact([{ kind: 'text', text: '这句话来迟了' }], { final: true }) });
        return;
      }
      const { parts } = frame.params.message;
      // Only the first event is answered. An empty `events` list gives undefined, and the frame
      // then counts as a question.
      const event = parts.find(({ data }) => data?.events)?.data?.events?.[0];
      if (event) this.#query(socket, frame, event);
      else this.#turn(socket, frame, parts.map((part) => part.text ?? '').join(''));
    });
  };

  /**
   * `失败` in the question ends the turn with an error after the first status, `慢` leaves it open
   * after the text so that it can be cancelled, and `文件` adds a file.
   */
  #turn(socket: WebSocket, { id, sessionId }: Frame, question: string): void {
    // The three shapes of a reply: inline with the task's id, wrapped twice, and wrapped with the session's id.
    const inline = (result: object) => send(socket, { id, result });
    // Parsing the outer `msgDetail` gives an object with another `msgDetail`, and parsing that
    // gives the id and the result.
    const wrapped = (result: object) => send(socket, wrap({ msgDetail: JSON.stringify({ id, result }) }));
    const named = (result: object) => send(socket, { ...wrap({ jsonrpc: '2.0', result }), sessionId, taskId: id });

    const status = {
      message: {
        parts: [
          { kind: 'text', text: '正在' },
          { kind: 'text', text: '准备' },
        ],
      },
    };
    wrapped({ kind: 'status-update', status });
    if (question.includes('失败')) return send(socket, { taskId: id, code: 503, message: ' 云电脑没有空位 ' });
    // With `append` the pieces add up: `先想` and `一想` make `先想一想`.
    inline(artifact([{ kind: 'reasoningText', reasoningText: '先想' }], { append: true }));
    inline(artifact([{ kind: 'reasoningText', reasoningText: '一想' }], { append: true }));
    const step = { header: STEP, payload: { toolName: 'web_search', displayName: '搜索资料' } };
    const called = { ...step, payload: { ...step.payload, eventType: 'tool_call' } };
    const done = { ...step, payload: { ...step.payload, eventType: 'tool_result', result: '找到一条' } };
    named(artifact([{ kind: 'data', data: { commands: [called, done] } }]));
    // Without "append" each text restates the answer. One arrives twice.
    for (const text of ['第一句。', '第一句。第二句。', '第一句。第二句。']) named(artifact([{ kind: 'text', text }]));
    if (question.includes('慢')) return;
    // URL schemes ignore case, so a reader that compares with lower-case `https:` literally would
    // miss this link.
    const link = { webLink: { url: 'HTTPS://example.com/source' } };
    const reference = { items: [{ card: { params: { title: '来源', link } } }] };
    const file = { name: '结果.txt', uri: this.#fileUrl() };
    wrapped(artifact([{ kind: 'data', data: { reference } }]));
    if (question.includes('文件')) wrapped(artifact([{ kind: 'file', file }], { append: true }));
    // The end is a frame of its own that names neither the task nor the session.
    send(socket, { isFinal: true, errorCode: 0 });
    // A second end for the same turn, right after the first; the reader must bear both.
    named({ kind: 'status-update', final: true, status: { state: 'completed' } });
  }

  #query(socket: WebSocket, { id }: Frame, { header, payload }: Item<MemoryQuery | CronQuery>): void {
    const isCron = header.name === 'CronQuery';
    const ans = isCron ? this.#cron(payload as CronQuery) : this.#memory(payload as MemoryQuery);
    // Spreading `false` adds nothing, so a cron answer has no `requestId` key, while a memory
    // answer repeats the frame's id.
    const answer = (action: string) => ({ header, payload: { ans, action, ...(!isCron && { requestId: id }) } });
    // A cron answer comes second, after one with the same header but another action, so the reader
    // has to match the action too.
    const commands = isCron ? [answer('other'), answer(payload.action)] : [answer(payload.action)];
    send(socket, wrap({ id, result: artifact([{ kind: 'data', data: { commands } }]) }));
    send(socket, { taskId: id, isFinal: true });
  }

  #memory({ action, params }: MemoryQuery): object {
    const { fileName, content } = params.body;
    // A write stores first and then goes through the same lookup as a read, so it reports the size
    // of what is stored.
    if (action === 'MemoryFileWrite') this.#files.set(fileName, content!);
    const stored = this.#files.get(fileName);
    if (stored === undefined) return { ok: false, errorCode: 'NOT_FOUND' };
    // Counts UTF-8 bytes, not characters: `早报` has 2 characters and 6 bytes.
    const bytes = Buffer.byteLength(stored);
    return action === 'MemoryFileWrite'
      ? { ok: true, bytesWritten: bytes }
      : { ok: true, content: stored, contentBytes: bytes };
  }

  /** One job a page. An answer leaves out what has no value. */
  #cron({ action, jobId, params }: CronQuery): unknown {
    // Undefined for actions that name no job. `update`, `remove` and `run` need the id of an
    // existing one.
    const job = this.jobs.find(({ id }) => id === jobId)!;
    switch (action) {
      case 'list': {
        // With two jobs, offset 0 gives the first job, `nextOffset` 1 and `hasMore` true; offset 1
        // gives the second, 2 and false.
        const next = params.offset + 1;
        return { jobs: this.jobs.slice(next - 1, next), nextOffset: next, hasMore: next < this.jobs.length };
      }
      case 'add':
        // The id and the state come last, so they win over any in the request.
        this.jobs.push({ ...params.job, id: randomUUID(), state: {} });
        return this.jobs.at(-1);
      case 'update':
        // Changes the stored object in place; a key in the patch replaces the whole former value.
        return Object.assign(job, params.patch);
      case 'remove':
        this.jobs.splice(this.jobs.indexOf(job), 1);
        return {};
      case 'run':
        job.state = { lastStatus: 'Completed', lastRunAtMs: Date.now() };
        this.runs.push({ jobId: job.id, ts: Date.now(), status: 'Completed', name: job.name });
        return {};
      case 'runs':
        return { entries: this.runs.filter((run) => run.jobId === jobId) };
      default:
        // Any other action gets the runs of all jobs as one group, in a list that also holds a
        // `null`.
        return [{ label: '今天', rows: this.runs }, null];
    }
  }
}

const artifact = (parts: object[], fields: object = {}) => ({
  kind: 'artifact-update',
  artifact: { parts },
  ...fields,
});
const wrap = (detail: object) => ({ msgType: 'a2a_response', msgDetail: JSON.stringify(detail) });
