/*
 * Relays between the phone pages and computers of each user, and serves the page itself.
 * `onPhoneFrame` sorts what a phone sends into topic requests, stops, card answers, prompts and
 * frames for a computer, while `onDesktopFrame` registers computers and takes in their replies.
 * Changes to topics reach both sides through the one `topics.onChange` handler, so the frame
 * handlers don't push them. `phones` and `computers` record who is connected, and deliveries are
 * limited to sockets with the same user ID.
 */
import { readFile } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { type WebSocket, WebSocketServer } from 'ws';
import { type Fields, fieldsOf, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { AGENT_EVENT_NAMESPACE } from '#shared/mirror/ids';
import { CARD_ANSWER_HEADER, SYNC_TOPIC_UPDATE_NAME } from '#shared/mirror/protocol';
import { ACCOUNTS } from '../accounts.ts';
import { requestEvents, requestText } from '../agent/cloud-agent.ts';
import type { Backend } from '../backend.ts';
import { type CloudModule, requestUrl } from '../http.ts';
import { type ServiceDeps, defineService } from '../service.ts';
import {
  type Peer,
  type SocketControl,
  createSocketEndpoint,
  refuseUpgrade,
  socketControl,
} from '../socket-endpoint.ts';
import { alternateUpdate } from '../topics/alternate.ts';
import { answerTopicRequest } from '../topics/topic-requests.ts';
import { type TopicUpdate, payloadsOf } from '../topics/topic.ts';
import { type Computer, PHONE_PATHS } from './phone-protocol.ts';
import { PhoneTurns } from './phone-turns.ts';

const RELAY_PATH = '/phone-relay/v1/link';
const SYNC_HEADER = { namespace: AGENT_EVENT_NAMESPACE, name: SYNC_TOPIC_UPDATE_NAME };

const PAGE = `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Pelvo</title>
<link rel="icon" href="data:,">
<link rel="stylesheet" href="${PHONE_PATHS.page}/phone.css">
<div id="root"></div>
<script src="${PHONE_PATHS.page}/phone.js"></script>
</html>`;
/**
 * Also serves as the list of files that may be read: `servePage` opens no name that isn't a key
 * here.
 */
const ASSET_TYPES = new Map([
  ['phone.js', 'text/javascript; charset=utf-8'],
  ['phone.css', 'text/css; charset=utf-8'],
]);

export interface PhoneCloudControl extends SocketControl {
  /** Also sends a sync update to the computer that caused it. */
  echoes: boolean;
  /** Sends sync updates as bare events or inside a request. */
  syncShape: 'bare' | 'stream';
}

type Control = { phoneCloud: PhoneCloudControl };

/** Connects the phone page with the user's computers, and pushes topic changes to both. */
export const phoneService = defineService({
  control: (): Control => ({ phoneCloud: { ...socketControl(), echoes: false, syncShape: 'bare' } }),
  addresses: ({ wss }) => ({ phoneRelay: wss + RELAY_PATH }),
  create: createPhoneService,
});

function createPhoneService(deps: ServiceDeps<Control> & Backend): CloudModule {
  const { tickets, control, topics, peers, phoneKey, phonePageDir } = deps;
  const turns = new PhoneTurns(deps, control);
  const phoneServer = new WebSocketServer({ noServer: true });
  /** The user ID of each open phone page. */
  const phones = new Map<WebSocket, string>();
  // Filled by a computer's first `init` or `heartbeat` and not on connect, because its name and
  // permission arrive in those frames.
  const computers = new Map<Peer, Computer>();

  const tellPhones = (uid: string, frame: object) => {
    for (const [phone, owner] of phones) if (owner === uid) phone.send(JSON.stringify(frame));
  };
  const announceComputers = (uid: string) => {
    const own = [...computers].flatMap(([peer, computer]) => (peer.uid === uid ? [computer] : []));
    tellPhones(uid, { msgType: 'computers', computers: own });
  };

  /** Returns the frame with which a computer learns of the update. */
  const syncFrame = (update: TopicUpdate): object => {
    const request = { jsonrpc: '2.0', method: 'message/stream' };
    // Tested before `syncShape`, which therefore has no effect in the alternate dialect.
    if (control.dialect === 'alternate') {
      return { ...request, content: { events: [{ header: SYNC_HEADER, payload: alternateUpdate({ ...update }) }] } };
    }
    const event = { header: SYNC_HEADER, payload: update };
    if (control.phoneCloud.syncShape === 'bare') return event;
    const message = { parts: [{ kind: 'data', data: { events: [event] } }] };
    return { ...request, params: { sessionId: update.conv_id, message } };
  };

  topics.onChange(({ update, origin }) => {
    tellPhones(update.uid, { header: SYNC_HEADER, payload: update });
    const frame = syncFrame(update);
    for (const peer of peers.phoneCloud) {
      // A cloud topic concerns all computers of the user, any other topic only the one it runs on.
      // With `sandboxtype` set to `pc-1`, an update skips the user's `pc-2`.
      const isConcerned = peer.uid === update.uid && ['cloud', peer.deviceId].includes(update.sandboxtype);
      // The computer that caused the change already has it, so it is left out unless `echoes` is
      // on.
      const knows = peer.deviceId === origin && !control.phoneCloud.echoes;
      if (isConcerned && !knows) peer.send(frame);
    }
  });

  const onDesktopFrame = (peer: Peer, frame: Fields) => {
    if (frame.msgType === 'init' || frame.msgType === 'heartbeat') {
      const name = textOf(frame.hostname) ?? peer.deviceId;
      // Only an explicit `false` forbids phone connections; a frame without the field allows them.
      // Each heartbeat overwrites the entry, so a changed setting reaches the phones with the next
      // beat.
      computers.set(peer, { deviceId: peer.deviceId, name, allowMobileConnect: frame.allowMobileConnect !== false });
      announceComputers(peer.uid);
      // Limited to `init`, so that turns aren't delivered again with each heartbeat.
      if (frame.msgType === 'init') turns.redeliver(peer);
    } else if (frame.msgType === 'agent_response') {
      // A reply that belongs to no turn, such as the answer to a task query, goes to all phones of
      // the user, and the page that asked recognizes it by its ID.
      if (!turns.applyReply(peer.uid, frame)) tellPhones(peer.uid, frame);
    } else if (frame.bundleName && frame.functionName) {
      peer.send({ event: 'PluginResult', bundleName: frame.bundleName, functionName: frame.functionName, code: '0' });
    }
  };

  const onPhoneFrame = async (phone: WebSocket, uid: string, host: string, frame: Fields) => {
    // The first matching branch wins, so a frame with a card answer is never taken for a prompt,
    // even if it has text. What no branch claims goes to the computer named by `sandboxtype`, and
    // is dropped if none is found.
    const [answer] = payloadsOf(requestEvents(frame), CARD_ANSWER_HEADER);
    if (frame.event) phone.send(JSON.stringify({ id: frame.id, ...answerTopicRequest(frame, { topics, uid }) }));
    else if (frame.method === 'tasks/cancel') turns.stop(uid, frame);
    else if (answer) topics.answer(uid, String(frame.conversationId), answer);
    else if (requestText(frame)) await turns.prompt(uid, host, frame);
    else turns.findDesktop(uid, frame.sandboxtype)?.send(frame);
  };

  const upgradeDesktop = createSocketEndpoint({
    path: RELAY_PATH,
    tickets,
    // Passed as a function so that the endpoint reads the current settings each time it asks.
    control: () => control.phoneCloud,
    peers: peers.phoneCloud,
    onFrame: onDesktopFrame,
    onClose(peer) {
      // Removed before the announcement, which would otherwise still list this computer.
      computers.delete(peer);
      announceComputers(peer.uid);
    },
  });

  return {
    handle: (request, response) => servePage(request, response, phonePageDir),
    upgrade(request, socket, head) {
      const { pathname, searchParams } = requestUrl(request);
      if (pathname !== PHONE_PATHS.socket) return upgradeDesktop(request, socket, head);
      // A missing or unknown `uid` matches no account and leaves this undefined, which is refused
      // below.
      const uid = ACCOUNTS.find((account) => account.uid === searchParams.get('uid'))?.uid;
      if (!uid || searchParams.get('key') !== phoneKey) refuseUpgrade(socket, 401);
      else {
        phoneServer.handleUpgrade(request, socket, head, (phone) => {
          // Registered before anything is announced, since `tellPhones` reaches only the phones in
          // this map.
          phones.set(phone, uid);
          // An `error` event without a listener would end the process. Terminating leads to
          // `close`, which removes the phone from the map.
          phone.on('error', () => phone.terminate());
          phone.on('close', () => phones.delete(phone));
          phone.on('message', (data: Buffer) => {
            const frame = fieldsOf(parseJson(data.toString()));
            // The handler is async, so its failures are caught here; an unhandled rejection would
            // otherwise stop Node.
            onPhoneFrame(phone, uid, String(request.headers.host), frame).catch(console.error);
          });
          // Gives the new page its first list of computers without waiting for the next heartbeat.
          // The user's other pages get the same list again.
          announceComputers(uid);
        });
      }
      // True after a refusal too, since the socket has been dealt with either way.
      return true;
    },
  };
}

async function servePage(request: IncomingMessage, response: ServerResponse, dir?: string): Promise<boolean> {
  const { pathname } = requestUrl(request);
  if (!dir || !pathname.startsWith(PHONE_PATHS.page)) return false;
  // `/phone/phone.js` gives `phone.js`, while `/phone` and `/phone/` give an empty name, which
  // stands for the HTML page.
  const name = pathname.slice(PHONE_PATHS.page.length + 1);
  const type = name ? ASSET_TYPES.get(name) : 'text/html; charset=utf-8';
  if (!type) return false;
  const body = name ? await readFile(join(dir, name)) : PAGE;
  // The page's address carries the key in its query, and `no-referrer` keeps that address out of
  // requests the page makes. `no-store` makes each reload fetch the current script and styles.
  response.writeHead(200, { 'Content-Type': type, 'Cache-Control': 'no-store', 'Referrer-Policy': 'no-referrer' });
  response.end(body);
  return true;
}
