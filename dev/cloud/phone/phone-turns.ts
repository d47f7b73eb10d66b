/*
 * Runs the turns that a phone starts, either on the cloud agent or on one of the user's computers.
 * The topic's `sandboxtype` picks the path: "cloud" or a device ID. A cloud run feeds its results
 * straight into the `LiveTurn`, while a computer's replies come back through `applyReply`, which
 * finds the turn by user ID and task ID. Frames for a computer stay in `#unanswered` until it
 * replies, so `redeliver` can send them again when it reconnects.
 */
import { randomUUID } from 'node:crypto';
import { type Fields, fieldsOf, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { INTERACTION_STATUS, originTaskIdFromMobileHitlTaskId } from '#shared/mirror/ids';
import { CARD_ANSWER_HEADER, MOBILE_HITL_TASK_MARK } from '#shared/mirror/protocol';
import type { Dialect } from '../../dialect.ts';
import { requestText } from '../agent/cloud-agent.ts';
import type { Backend } from '../backend.ts';
import type { Peer } from '../socket-endpoint.ts';
import { LiveTurn } from '../topics/live-turn.ts';
import { createInteractionId } from '../topics/topic-store.ts';
import type { Topic } from '../topics/topic.ts';
import { alternateRequest } from './alternate.ts';

const TITLE_LENGTH = 30;
/** After this long, a turn counts as stopped even though its computer hasn't confirmed it. */
const STOP_TIMEOUT_MS = 10_000;

/** Routes the phone's prompts, stop requests and answers, and records the resulting turns. */
export class PhoneTurns {
  readonly #backend: Backend;
  readonly #control: { dialect: Dialect };
  /** By user ID and task ID. */
  readonly #turns = new Map<string, LiveTurn>();
  /** The prompt or answer of each turn that its computer hasn't replied to yet. */
  readonly #unanswered = new Map<string, { uid: string; deviceId: string; frame: object }>();

  constructor(backend: Backend, control: { dialect: Dialect }) {
    this.#backend = backend;
    this.#control = control;
    backend.topics.onAnswer((uid, topic, { task_id }, answer) => {
      if (task_id) this.#deliverAnswer(uid, topic, task_id, answer);
    });
  }

  /** Returns the newest connection of a computer. */
  findDesktop(uid: string, deviceId: unknown): Peer | undefined {
    // The set iterates in insertion order, so the last match is the latest connection. An older
    // socket of the same computer may still be in the set if its close hasn't been noticed yet.
    return [...this.#backend.peers.phoneCloud].findLast((peer) => peer.uid === uid && peer.deviceId === deviceId);
  }

  /** Sends a reconnected computer what it may have missed. */
  redeliver(peer: Peer): void {
    for (const [key, { uid, deviceId, frame }] of this.#unanswered) {
      // `!== false` covers two cases: the turn has ended, or it is no longer in `#turns` and the
      // lookup gives undefined. Deleting from a map while iterating over it is allowed.
      if (this.#turns.get(key)?.isEnded !== false) this.#unanswered.delete(key);
      else if (uid === peer.uid && deviceId === peer.deviceId) peer.send(frame);
    }
  }

  async prompt(uid: string, host: string, frame: Fields): Promise<void> {
    const { topics, agent } = this.#backend;
    const params = fieldsOf(frame.params);
    const [conv_id, taskId, query] = [String(params.sessionId), String(params.id), requestText(frame)];
    // A known topic stays where it began, whatever the frame asks for. The frame's choice only
    // counts for a new topic.
    const sandboxtype = topics.find(uid, conv_id)?.sandboxtype ?? textOf(frame.sandboxtype) ?? 'cloud';
    const topic = { conv_id, sandboxtype, title: query.trim().slice(0, TITLE_LENGTH) };
    const interactionId = createInteractionId();
    const turn = new LiveTurn({ topics, uid, topic, interactionId, taskId, query, origin: sandboxtype });
    const key = `${uid}/${taskId}`;
    // Registered before anything is sent, so that a stop request or a quick reply already finds
    // the turn.
    this.#turns.set(key, turn);

    if (sandboxtype === 'cloud') {
      await agent.run(
        { uid, host, sessionId: conv_id, taskId, question: query },
        { result: (result) => turn.apply(result), fail: (_, message) => turn.end(INTERACTION_STATUS.failed, message) },
      );
      // Also reached after a run that delivered its final result, so it relies on `end` leaving a
      // finished turn as it is.
      turn.end(INTERACTION_STATUS.failed, '任务没有完成。');
    } else {
      if (this.findDesktop(uid, sandboxtype)) {
        // Returns without deleting the key, because the turn goes on after this method:
        // `applyReply` needs the entry until the final reply.
        return this.#deliver(uid, sandboxtype, taskId, { ...frame, syncInteractionId: interactionId });
      }
      turn.end(INTERACTION_STATUS.failed, '电脑不在线，请先在电脑上打开 PelvoDevu。');
    }
    this.#turns.delete(key);
  }

  stop(uid: string, frame: Fields): void {
    const { topics, agent } = this.#backend;
    const { id, sessionId } = fieldsOf(frame.params);
    const turn = this.#turns.get(`${uid}/${String(id)}`);
    const desktop = this.findDesktop(uid, topics.find(uid, String(sessionId))?.sandboxtype);
    if (desktop) {
      desktop.send(this.#worded(frame));
      // The closure holds the turn itself, so it still works if the map entry is gone by then.
      // `unref` keeps the pending timer from holding the process open.
      setTimeout(() => turn?.end(INTERACTION_STATUS.aborted), STOP_TIMEOUT_MS).unref();
      return;
    }
    turn?.end(INTERACTION_STATUS.aborted);
    // A desktop that started the turn still waits for its final reply.
    for (const stopped of agent.cancel((request) => request.uid === uid && request.sessionId === sessionId)) {
      stopped.finish();
    }
  }

  /** Applies a computer's reply. Returns false if it belongs to no phone turn. */
  applyReply(uid: string, { taskId, msgDetail }: Fields): boolean {
    // A reply to a card answer carries the longer ID built in `#deliverAnswer`. Mapping it back to
    // the original task ID leads to the turn that asked.
    const key = `${uid}/${originTaskIdFromMobileHitlTaskId(String(taskId))}`;
    const turn = this.#turns.get(key);
    // Any reply proves that the frame arrived, even one that doesn't end the turn.
    this.#unanswered.delete(key);
    const detail = typeof msgDetail === 'string' ? parseJson(msgDetail) : msgDetail;
    turn?.apply(fieldsOf(fieldsOf(detail).result));
    if (turn?.isEnded) this.#turns.delete(key);
    return turn !== undefined;
  }

  #worded(frame: Fields): Fields {
    // The dialect is read for each frame, since tests may switch it while the cloud runs.
    return this.#control.dialect === 'alternate' ? alternateRequest(frame) : frame;
  }

  #deliver(uid: string, deviceId: string, taskId: string, request: Fields): void {
    const frame = this.#worded(request);
    // Stored before sending, so a computer that is offline gets the frame from `redeliver`. There
    // is one entry per task: an answer replaces the prompt or answer before it.
    this.#unanswered.set(`${uid}/${taskId}`, { uid, deviceId, frame });
    this.findDesktop(uid, deviceId)?.send(frame);
  }

  #deliverAnswer(uid: string, { conv_id, sandboxtype }: Topic, taskId: string, payload: Fields): void {
    // The random suffix gives two answers to the same task different IDs. `#deliver` still gets
    // the plain `taskId`, which keys both maps.
    const id = `${taskId}${MOBILE_HITL_TASK_MARK}${randomUUID().slice(0, 8)}`;
    const parts = [{ kind: 'data', data: { events: [{ header: CARD_ANSWER_HEADER, payload }] } }];
    this.#deliver(uid, sandboxtype, taskId, {
      jsonrpc: '2.0',
      id,
      method: 'message/stream',
      conversationId: conv_id,
      params: { id, sessionId: conv_id, message: { role: 'user', parts } },
    });
  }
}
