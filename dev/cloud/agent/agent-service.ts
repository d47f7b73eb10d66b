/*
 * Serves the socket on which a desktop talks to its cloud agent. Each frame becomes a request and
 * is then sorted: a cancellation, a malformed frame, a memory query, a scheduled-task query or,
 * failing these, a chat turn that the agent runs. Turns and memory answers share one function that
 * picks the outer form of the reply, while scheduled-task answers build their own frames. The
 * control object is read anew for each reply, so changes to it affect connections that are already
 * open.
 */
import { errorMessage } from '#shared/lib/errors';
import { type Fields, fieldsOf, textOf } from '#shared/lib/fields';
import { messageParts } from '#shared/mirror/frames';
import { AGENT_EVENT_NAMESPACE } from '#shared/mirror/ids';
import type { Backend } from '../backend.ts';
import type { CloudModule } from '../http.ts';
import { type ServiceDeps, defineService } from '../service.ts';
import { type Peer, type SocketControl, createSocketEndpoint, socketControl } from '../socket-endpoint.ts';
import { payloadsOf } from '../topics/topic.ts';
import { Restatement, alternateCronAnswer } from './alternate.ts';
import { requestEvents, requestText } from './cloud-agent.ts';
import type { TurnRequest } from './cloud-turn.ts';
import { type MemoryControl, answerMemoryQuery } from './memory-files.ts';

const CHAT_PATH = '/agent/v1/message';
const MEMORY_HEADER = { namespace: AGENT_EVENT_NAMESPACE, name: 'MemoryQuery' };
const CRON_HEADER = { namespace: AGENT_EVENT_NAMESPACE, name: 'CronQuery' };
/** The two forms that "mixed" replies take in turn. */
const MIXED_SHAPES = { usual: ['wrapped', 'inline'], alternate: ['inline', 'nested'] } as const;

export interface CloudAgentControl extends SocketControl, MemoryControl {
  /** The form of replies. */
  shape: 'wrapped' | 'inline' | 'nested' | 'mixed';
  /** "no-runs" fails only the queries for runs. */
  cronFault?: 'error-code' | 'refuse' | 'silent' | 'no-runs';
  cronPageSize?: number;
}

type Control = { cloudAgent: CloudAgentControl };

/** The socket on which desktops send cloud turns, memory queries and scheduled-task queries. */
export const cloudAgentService = defineService({
  control: (): Control => ({
    cloudAgent: {
      ...socketControl(),
      shape: 'wrapped',
      memoryFiles: {},
      secondDeviceSummary: '用户在另一台电脑上常做季度汇报，喜欢先看结论。',
    },
  }),
  addresses: ({ wss }) => ({ cloudChat: wss + CHAT_PATH }),
  create: createAgentService,
});

function createAgentService({ tickets, control, agent, cron, peers }: ServiceDeps<Control> & Backend): CloudModule {
  const isAlternate = () => control.dialect === 'alternate';
  // Shared by all connections and advanced only by mixed replies. In the usual dialect these go
  // wrapped, inline, wrapped and so on.
  let replyCount = 0;
  const reply = (peer: Peer, { sessionId, taskId }: TurnRequest, body: { result: Fields } | { error: object }) => {
    const { shape: chosen } = control.cloudAgent;
    // The alternate dialect treats the default "wrapped" as mixed. An explicit "inline" or
    // "nested" holds in both dialects.
    const isMixed = chosen === 'mixed' || (isAlternate() && chosen === 'wrapped');
    const shape = isMixed ? MIXED_SHAPES[control.dialect][replyCount++ % 2] : chosen;
    const rpc = { jsonrpc: '2.0', id: taskId, ...body };
    // Has no envelope, so the end of the turn shows only in the result's own final field or in an
    // error.
    if (shape === 'inline') return peer.send(rpc);
    const envelope = { msgType: isAlternate() ? 'agent_response' : 'a2a_response', sessionId, taskId };
    // The detail is JSON text inside JSON. "nested" applies this twice, so a reader has to parse
    // two msgDetail layers to reach the JSON-RPC message.
    const wrap = (detail: object) => ({ ...envelope, msgDetail: JSON.stringify(detail) });
    // An error ends the turn just as a final result does.
    const isFinal = 'error' in body || body.result.final === true;
    peer.send({ ...wrap(shape === 'nested' ? wrap(rpc) : rpc), isFinal });
  };

  /** In the alternate dialect, a frame without content ends the turn. */
  const replyToTurn = (peer: Peer, request: TurnRequest, result: Fields) => {
    const { sessionId, taskId } = request;
    // The last result then goes out with final set to false, and the empty frame after it marks
    // the end. Memory answers bypass this function and keep their own final flag.
    const endsApart = isAlternate() && result.final === true;
    reply(peer, request, { result: endsApart ? { ...result, final: false } : result });
    if (endsApart) peer.send({ msgType: 'agent_response', code: 'SUCCESS', sessionId, taskId, isFinal: true });
  };

  const answerMemory = (peer: Peer, request: TurnRequest, { action, params }: Fields) => {
    // Sends nothing at all, which leaves the desktop waiting for its answer.
    if (action === control.cloudAgent.silentMemoryAction) return;
    const { taskId } = request;
    const ans = answerMemoryQuery(control.cloudAgent, peer.uid, action, fieldsOf(fieldsOf(params).body));
    // The usual dialect repeats the task ID inside the payload; in the alternate one only the
    // surrounding reply carries it.
    const payload = { action, ...(!isAlternate() && { requestId: taskId }), ans };
    reply(peer, request, { result: commandResult(taskId, { header: MEMORY_HEADER, payload }) });
  };

  // Ignores the chosen reply shape. The usual dialect puts the command straight into msgDetail
  // without JSON-RPC, the alternate one sends a bare JSON-RPC result.
  const answerCron = (peer: Peer, { taskId: id }: TurnRequest, query: Fields) => {
    const { action } = query;
    const { cronFault, cronPageSize } = control.cloudAgent;
    const frame = { msgType: 'a2a_response', id, isFinal: true };
    const answer = (status: boolean, ans: unknown) => {
      if (isAlternate()) {
        // The status appears only when it is false, so a reader must take its absence as success.
        const payload = { action, ...(!status && { status }), ans: alternateCronAnswer(ans) };
        return peer.send({ jsonrpc: '2.0', id, result: commandResult(id, { header: CRON_HEADER, payload }) });
      }
      peer.send({ ...frame, msgDetail: JSON.stringify({ header: CRON_HEADER, payload: { action, status, ans } }) });
    };
    if (cronFault === 'silent') return;
    // With "no-runs", queries for other actions fall through and are answered normally.
    if (cronFault === 'error-code' || (cronFault === 'no-runs' && action === 'runs'))
      return peer.send({ ...frame, errorCode: '50302', errorMessage: '定时服务暂时不可用' });
    if (cronFault === 'refuse') return answer(false, {});
    // A query that throws becomes an answer with a false status and the message, so the desktop
    // still gets a reply.
    try {
      answer(true, cron.query(peer.uid, query, cronPageSize));
    } catch (error) {
      answer(false, { error: errorMessage(error) });
    }
  };

  const onFrame = async (peer: Peer, frame: Fields) => {
    const params = fieldsOf(frame.params);
    const request: TurnRequest = {
      uid: peer.uid,
      host: peer.host,
      sessionId: textOf(params.sessionId) ?? '',
      taskId: textOf(params.id) ?? '',
      question: requestText(frame),
      attachments: messageParts(frame).flatMap(({ file }) => textOf(fieldsOf(file).name) ?? []),
    };
    // Matches the uid as well as the task ID, so equal task IDs of two accounts do not stop each
    // other's turns.
    const cancel = () => void agent.cancel(({ uid, taskId }) => uid === peer.uid && taskId === request.taskId);
    // Checked ahead of the validation, which accepts nothing but message/stream. A cancellation
    // gets no reply of its own.
    if (frame.method === 'tasks/cancel') return cancel();
    // The user named in the frame must be the one the socket belongs to.
    const isValid = frame.method === 'message/stream' && frame.sandboxType === 'cloud' && frame.userId === peer.uid;
    if (!isValid || !request.taskId || !request.sessionId) {
      return peer.send({ jsonrpc: '2.0', id: frame.id, error: { code: -32600, message: '请求格式不正确' } });
    }
    // Queries arrive as message/stream too and are told apart by the events they carry. Only the
    // first of a kind is answered, and a memory query takes precedence over a scheduled-task
    // query.
    const [memoryQuery] = payloadsOf(requestEvents(frame), MEMORY_HEADER);
    if (memoryQuery) return answerMemory(peer, request, memoryQuery);
    const [cronQuery] = payloadsOf(requestEvents(frame), CRON_HEADER);
    if (cronQuery) return answerCron(peer, request, cronQuery);

    // The desktop reports this turn to the topic service itself, under an ID that the agent never learns.
    peer.closed.addEventListener('abort', cancel);
    // One instance serves all results of a turn and is not shared with other turns.
    const restatement = isAlternate() ? new Restatement() : undefined;
    await agent.run(request, {
      result: (result) => replyToTurn(peer, request, restatement?.apply(result) ?? result),
      fail: (code, message) => reply(peer, request, { error: { code, message } }),
      raw: (raw) => peer.send(raw),
      cut: () => peer.cut(),
    });
    // A connection can carry many turns, and each would otherwise leave its listener behind.
    peer.closed.removeEventListener('abort', cancel);
  };

  return {
    handle: (request, response) => agent.files.handle(request, response),
    upgrade: createSocketEndpoint({
      path: CHAT_PATH,
      tickets,
      // Passed as a function, so the endpoint can look up the current settings instead of keeping
      // those from its creation.
      control: () => control.cloudAgent,
      peers: peers.cloudAgent,
      onFrame,
    }),
  };
}

/**
 * Packs a command as a complete artifact: nothing is appended later, and final is true because a
 * query is answered by a single result.
 */
function commandResult(taskId: string, command: object): Fields {
  const artifact = { parts: [{ kind: 'data', data: { commands: [command] } }] };
  return { taskId, kind: 'artifact-update', append: false, final: true, artifact };
}
