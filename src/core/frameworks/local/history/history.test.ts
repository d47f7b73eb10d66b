/*
 * Reads conversations back from a running agent and compares them with what it streamed, then
 * covers rarer record shapes with hand-made clients. `send` starts a turn and collects its frames,
 * while `agent.model.rounds` scripts the model's replies and must be filled before the turn that
 * uses them. One agent serves the whole run, so the tests keep apart by conversation id. The
 * hand-made clients only implement `request` and return records newest first, unless a case is
 * about another order.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type { ChatMessage } from '#shared/chat/chat';
import { sortMessagesKeepingRunPairs } from '#shared/chat/message-order';
import type { Fields } from '#shared/lib/fields';
import type { AgentRecord } from '../../../../../dev/agent/agent-record.ts';
import { readHistory } from '../../../../../dev/agent/history.ts';
import { FrameworkError } from '../../errors.ts';
import type { E2aResponseFrame } from '../link/frames.ts';
import { startAgentFixture, type AgentFixture } from '../testing/agent-fixture.ts';
import { readHistoryPage, readMessages } from './history.ts';

let agent: AgentFixture;

beforeAll(async () => {
  agent = await startAgentFixture();
});
afterAll(() => agent.close());

interface StreamedTurn {
  requestId: string;
  frames: E2aResponseFrame[];
  ended: Promise<void>;
}

/**
 * Returns while the turn may still be running, which lets a test read or interrupt it midway.
 * Await `ended` for the final frame, but not in a turn that may never get one, such as one that
 * crashes the agent.
 */
async function send(conversationId: string, query: string): Promise<StreamedTurn> {
  const requestId = randomUUID();
  const frames: E2aResponseFrame[] = [];
  // The promise runs its callback at once, so `end` is set before the listener below can need it.
  let end: () => void;
  const ended = new Promise<void>((resolve) => (end = resolve));
  // Listening starts before the request is sent, so that no early frame is missed.
  agent.listen(requestId, (frame) => {
    frames.push(frame);
    if (frame.isFinal) end();
  });
  await agent.client.requestAcceptedStream(
    'chat.send',
    { session_id: conversationId, query, project_dir: agent.projectDir },
    {
      requestId,
      signal: new AbortController().signal,
      onSubmitted: () => undefined,
    },
  );
  return { requestId, frames, ended };
}

function streamedText(turn: StreamedTurn, eventType: string): string {
  return turn.frames.flatMap((frame) => (frame.eventType === eventType ? [frame.data.text] : [])).join('');
}

function textOfAnswer(message: ChatMessage): string {
  // The blank line stands for the break between two model rounds, which the streamed text must
  // contain as well for the comparisons below to hold.
  return message.blocks.flatMap((block) => (block.type === 'text' ? [block.text] : [])).join('\n\n');
}

describe('a conversation with many turns', () => {
  const turns: StreamedTurn[] = [];

  beforeAll(async () => {
    // Each turn ends before the next begins, so `turns` has the order of the history. The tool
    // call in the first round makes the agent ask the model again, which uses up the second round.
    for (let number = 1; number <= 30; number += 1) {
      agent.model.rounds.push(
        { thinking: `想想第 ${number} 步。`, text: `先看文件夹。`, tools: [{ name: 'list_directory', args: {} }] },
        { text: `第 ${number} 步完成。` },
      );
      const turn = await send('long', `第 ${number} 问`);
      await turn.ended;
      turns.push(turn);
    }
  });

  it('reads the streamed content back in pages of whole turns', async () => {
    const messages: ChatMessage[] = [];
    let cursor: string | null = null;
    let pages = 0;
    do {
      const page = await readHistoryPage(agent.client, 'long', { cursor, limit: 50 });
      // A page that began inside a turn would start with an assistant message.
      expect(page.messages[0]!.role).toBe('user');
      // Pages come newest first, but the messages within a page are oldest first, so each page
      // goes in front of the ones already read.
      messages.unshift(...page.messages);
      cursor = page.nextCursor;
      pages += 1;
      expect(page.hasMore).toBe(cursor !== null);
    } while (cursor !== null);

    // The 60 messages would fit on two pages of 50. A third page shows that the limit counts
    // stored records, of which a turn has several.
    expect(pages).toBeGreaterThan(2);
    expect(messages.map((message) => message.id)).toEqual(
      turns.flatMap(({ requestId }) => [`${requestId}:user`, `${requestId}:assistant`]),
    );
    turns.forEach((turn, index) => {
      // Takes the pair of this turn and ignores the rest: for index 3 these are messages 6 and 7.
      const [question, answer] = messages.slice(index * 2);
      expect(question!.blocks).toEqual([{ type: 'text', text: `第 ${index + 1} 问` }]);
      const types = answer!.blocks.map((block) => block.type);
      expect(types).toEqual(['thinking', 'text', 'tool_use', 'tool_result', 'text']);
      expect(answer!.blocks[0]).toEqual({ type: 'thinking', text: streamedText(turn, 'chat.reasoning') });
      expect(textOfAnswer(answer!)).toBe(streamedText(turn, 'chat.delta'));
    });
    expect(await readMessages(agent.client, 'long', 0)).toEqual(messages);
  });

  it('falls back to numbered pages if the agent has no cursor support', async () => {
    const older = {
      async request(method: string, params: Fields = {}) {
        // Checks for the key, not its value, because the first page is requested with a cursor of
        // null. Requests with `page_idx` go through.
        if ('cursor' in params) throw new FrameworkError('bad cursor', 'INVALID_HISTORY_CURSOR');
        return agent.client.request(method, params);
      },
    };
    const all = await readMessages(agent.client, 'long', 0);
    expect(await readMessages(older, 'long', 0)).toEqual(all);
    // Numbered pages offer no cursor to continue from, so the fallback returns the whole history
    // at once and exceeds the limit of 10.
    expect(await readHistoryPage(older, 'long', { cursor: null, limit: 10 })).toEqual({
      messages: all,
      nextCursor: null,
      hasMore: false,
    });
    // A caller with a cursor already has newer pages. Falling back here would give it those
    // messages again, so the error is passed on.
    await expect(readHistoryPage(older, 'long', { cursor: '9', limit: 10 })).rejects.toThrow('bad cursor');
  });

  it('returns only the newest whole turns for a limited read', async () => {
    const all = await readMessages(agent.client, 'long', 0);
    const newest = await readMessages(agent.client, 'long', 200);
    expect(newest.length).toBeLessThan(all.length);
    // A turn cut at its start would differ from its counterpart in the full read. An empty result
    // fails too, since `slice(-0)` returns the whole list.
    expect(newest).toEqual(all.slice(-newest.length));
  });
});

describe('the end of a turn', () => {
  it('shows an error separately from the partial answer', async () => {
    agent.model.rounds.push({ text: '说到一半', breaks: true });
    const turn = await send('failed', '讲讲');
    await turn.ended;
    const [, answer, error] = await readMessages(agent.client, 'failed', 0);
    expect(answer).toMatchObject({ id: `${turn.requestId}:assistant`, blocks: [{ type: 'text', text: '说到一半' }] });
    // The failure is flagged on its own message, so the partial answer has no outcome.
    expect(answer!.outcome).toBeUndefined();
    expect(error).toMatchObject({ outcome: 'error', blocks: [{ type: 'text', trace: 'error' }] });
  });

  it('marks a running turn as open and a stopped one as aborted', async () => {
    // The command runs for a minute, which keeps the turn open while its history is read.
    agent.model.rounds.push({
      tools: [{ name: 'run_command', args: { command: 'node -e "setTimeout(() => {}, 60000)"' } }],
    });
    const turn = await send('stopped', '等待');
    // Waits for the call to reach the stream, since the history read below expects its block.
    while (!turn.frames.some((frame) => frame.eventType === 'chat.tool_call')) {
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
    const open = (await readMessages(agent.client, 'stopped', 0)).at(-1);
    expect(open).toMatchObject({ outcome: 'open', blocks: [{ type: 'tool_use', toolStatus: 'running' }] });

    await agent.client.request('chat.interrupt', { session_id: 'stopped' });
    const aborted = (await readMessages(agent.client, 'stopped', 0)).at(-1)!;
    expect(aborted).toMatchObject({ outcome: 'aborted' });
    expect(aborted.outcome).toBe('aborted');
    // Block 0 is the call, block 1 the result that stands in for the missing output. `stateOf`
    // also recognises a stopped turn by this text if no end was stored.
    expect(aborted.blocks[1]).toMatchObject({ toolOutput: '工具执行已停止', isError: true, toolStatus: 'failed' });
  });

  it('shows a turn as failed, with its partial answer, if the agent crashed', async () => {
    const turn = await send('crashed', '崩溃');
    // The history can be read only after the agent has gone down and been started again. Later
    // tests use the restarted agent.
    while (agent.client.isConnected()) await new Promise((resolve) => setTimeout(resolve, 5));
    agent.start();
    const [, answer, error] = await readMessages(agent.client, 'crashed', 0);
    expect(textOfAnswer(answer!)).toBe(streamedText(turn, 'chat.delta'));
    expect(error).toMatchObject({ outcome: 'error' });
  });
});

it('reads a turn of thousands of records with few requests', async () => {
  const question = { id: 'r:user', role: 'user', timestamp: 1, content: '问' };
  const chunk = (index: number) => ({ event_type: 'chat.delta', timestamp: 2 + index, content: `${index} ` });
  const records = [question, ...Array.from({ length: 3000 }, (_, index) => chunk(index))].reverse();
  let requests = 0;
  // The first request has a cursor of null, which `Number` turns into 0, the newest record. After
  // that the cursor is the offset of the next older one.
  const request = async (_method: string, { cursor, limit }: Fields = {}) => {
    requests += 1;
    const [from, to] = [Number(cursor), Number(cursor) + Number(limit)];
    return { messages: records.slice(from, to), has_more: to < records.length, next_cursor: String(to) };
  };
  const { messages, hasMore } = await readHistoryPage({ request }, 'c', { cursor: null, limit: 100 });
  expect([messages.length, hasMore]).toEqual([2, false]);
  expect(textOfAnswer(messages[1]!)).toMatch(/^0 1 .* 2999 $/);
  // At 100 records per page, the 3001 records would take 31 requests. Staying below 20 requires
  // larger pages once a turn turns out to be long.
  expect(requests).toBeLessThan(20);
});

it.each(['usual', 'alternate', 'oldest first'] as const)(
  'questions keep the order of the agent (%s) if the clock is set back',
  async (dialect) => {
    // The clock jumps back from 1010 to 500, and two turns share the time 1010, so times alone
    // can't give the order. The run keys fall from 9 to 4, so sorting by id would fail as well.
    const askedAt = [1000, 1010, 1010, 500, 520, 540];
    const records = askedAt.flatMap((timestamp, index): AgentRecord[] => {
      // The three records of a turn share one timestamp, which leaves the role as the only sign
      // that the question comes first.
      const record = { id: `${9 - index}:assistant`, role: 'assistant', timestamp } as const;
      return [
        { ...record, id: `${9 - index}:user`, role: 'user', event_type: 'chat.user', content: '问' },
        { ...record, event_type: 'chat.delta', content: '答' },
        { ...record, event_type: 'chat.final', content: '答' },
      ];
    });
    const request = async (_method: string, params: Fields = {}) => {
      const page = readHistory(records, params, dialect === 'usual' ? 'usual' : 'alternate') as { messages: Fields[] };
      // Reverses the records within a page but not the pages themselves, the case that
      // `newestFirst` detects.
      return dialect === 'oldest first' ? { ...page, messages: page.messages.toReversed() } : page;
    };
    const expected = askedAt.flatMap((_, index) => [`${9 - index}:user`, `${9 - index}:assistant`]);
    // The window sorts what it has read.
    const shown = (messages: ChatMessage[]) => sortMessagesKeepingRunPairs(messages).map(({ id }) => id);
    expect(shown(await readMessages({ request }, 'c', 0))).toEqual(expected);
    expect(shown(await readMessages({ request }, 'c', 200))).toEqual(expected);
    const read: ChatMessage[] = [];
    let cursor: string | null = null;
    do {
      const page = await readHistoryPage({ request }, 'c', { cursor, limit: 4 });
      // Unlike the walk above, this appends older pages after newer ones, so the sort in `shown`
      // has to bring the turns back into order.
      read.push(...page.messages);
      cursor = page.nextCursor;
    } while (cursor !== null);
    expect(shown(read)).toEqual(expected);
  },
);

it('reads an unknown conversation as empty', async () => {
  expect(await readMessages(agent.client, 'unknown', 0)).toEqual([]);
});

describe('record mapping', () => {
  const user = { id: 'r:user', role: 'user', timestamp: 10, content: '问' };

  async function blocksOf(...records: Fields[]): Promise<ChatMessage['blocks']> {
    // The records have no ids, so they fall to the turn of `user`. Reversing gives the
    // newest-first order, and without `has_more` the read ends after one page.
    const messages = [user, ...records.map((record, index) => ({ timestamp: 11 + index, ...record }))].reverse();
    const [, answer] = await readMessages({ request: async () => ({ messages }) }, 'c', 0);
    return answer!.blocks;
  }

  it.each<[string, Fields, boolean]>([
    ['a status in any letter case', { status: 'Failed', result: 'x' }, true],
    ['a success flag that overrides the text', { success: true, result: '用户拒绝' }, false],
    ['the text alone', { result: '用户拒绝 太危险' }, true],
    ['a structured result', { result: { success: false, error: 'x' } }, true],
    ['a nested result', { tool_result: { ok: false, result: 'x' } }, true],
    ['nothing', { result: '完成' }, false],
  ])('detects tool failure from %s', async (_case, fields, hasFailed) => {
    const [block] = await blocksOf({ event_type: 'chat.tool_result', tool_name: 'a', ...fields });
    expect(block).toMatchObject({ type: 'tool_result', toolName: 'a' });
    // A successful result has no `isError` at all, so the test looks for the key instead of a
    // false value.
    expect('isError' in block!).toBe(hasFailed);
  });

  it('redacts credentials as the stream does', async () => {
    const blocks = await blocksOf(
      { event_type: 'chat.tool_call', tool_call: { name: 'a', arguments: '{"command":"--token abc"}' }, result: 'no' },
      { event_type: 'chat.tool_result', tool_name: 'a', result: 'password=abc' },
    );
    // The call and its result make two blocks; the stray `result` on the call record must not add
    // a third.
    expect(blocks).toHaveLength(2);
    expect(JSON.stringify(blocks)).not.toContain('abc');
  });

  it('shows the last to-do list, compactions and files', async () => {
    const todos = (status: string) => ({
      name: 'update_todos',
      arguments: { todos: [{ id: 1, content: 'a', status }] },
    });
    const blocks = await blocksOf(
      { event_type: 'chat.tool_call', tool_call: todos('pending') },
      { event_type: 'chat.tool_call', tool_call: todos('completed') },
      { compact_metadata: { before: { tokens: 9 }, after: { tokens: 3, context_percent: 'x' } } },
      { event_type: 'chat.file', payload: { delta: { files: [{ name: 'a.txt', path: '/a.txt' }] } } },
    );
    // Skips the two calls. The snapshot comes from the later one, with the id turned into a string
    // and `activeForm` filled from the content. The percentage `x` is not a number and is left
    // out.
    expect(blocks.slice(2)).toEqual([
      { type: 'text', text: '上下文已压缩', trace: 'compact', compactStats: { beforeTokens: 9, afterTokens: 3 } },
      { type: 'file', name: 'a.txt', url: '/a.txt' },
      { type: 'todo_snapshot', todos: [{ id: '1', content: 'a', activeForm: 'a', status: 'completed' }] },
    ]);
  });

  it('moves a late file to the turn that was active when it was created', async () => {
    const messages = [
      user,
      { id: 's:user', role: 'user', timestamp: 20, content: '再问' },
      { id: 'r:assistant#b9', timestamp: 21, event_type: 'chat.file', files: [{ name: 'b' }] },
    ].reverse();
    const read = await readMessages({ request: async () => ({ messages }) }, 'c', 0);
    // The id of the file names turn `r`, but `s` began at 20 and the file was created at 21, so
    // `s` is the last turn that had started by then.
    expect(read.at(-1)).toMatchObject({ id: 's:assistant', blocks: [{ type: 'file', name: 'b' }] });
  });
});
