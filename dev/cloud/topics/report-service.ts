/*
 * Serves the socket on which desktops report turns and topics are queried. For each frame,
 * onFrame() first applies a fault set for the event, then passes a report to storeReport() and any
 * other event to answerTopicRequest(), and sends the response if there is one. Faults, delays and
 * the dialect are read from `control` per frame, so a test can change them on an open connection.
 * The peer supplies the user whose topics are touched and the device that counts as the origin of
 * a change.
 */
import { type Fields, fieldsOf, itemsOf, textOf } from '#shared/lib/fields';
import {
  CLOUD_MAIN_TOPIC_ID,
  CLOUD_MAIN_TOPIC_TITLE,
  REPORT_EVENT,
  STREAMING_TEXT_HEADER,
  isCloudMainTopicConvId,
} from '#shared/mirror/ids';
import { QUERY_TOPICS_EVENT } from '#shared/mirror/protocol';
import type { Backend } from '../backend.ts';
import type { CloudModule } from '../http.ts';
import { type ServiceDeps, defineService } from '../service.ts';
import { type Peer, type SocketControl, createSocketEndpoint, socketControl } from '../socket-endpoint.ts';
import { alternateResponse } from './alternate.ts';
import { answerTopicRequest } from './topic-requests.ts';
import type { InteractionFields, TopicFields, TopicStore } from './topic-store.ts';
import { type Directive, payloadsOf } from './topic.ts';

const REPORT_PATH = '/conversations/v1/report';

/** Both leave the request without effect. "close" also sends no response. */
type RequestFault = 'error' | 'close';

export interface ReportControl extends SocketControl {
  /** By event name. A fault stays until it is removed. */
  faults: Record<string, RequestFault>;
  /** What a response waits for, by event name. It holds the state from before the wait. */
  delays: Record<string, Promise<void>>;
  /** Whether every user's list has the main topic. */
  hasMainTopic: boolean;
}

/** Stores the turns that desktops report, and serves topics and their history. */
export const reportService = defineService({
  control: (): { reports: ReportControl } => ({
    reports: { ...socketControl(), faults: {}, delays: {}, hasMainTopic: false },
  }),
  addresses: ({ wss }) => ({ conversationReport: wss + REPORT_PATH }),
  create: createReportService,
});

function createReportService({
  tickets,
  control,
  topics,
  peers,
}: ServiceDeps<{ reports: ReportControl }> & Backend): CloudModule {
  const onFrame = async (peer: Peer, frame: Fields) => {
    const { faults, delays, hasMainTopic } = control.reports;
    const event = String(frame.event);
    const fault = faults[event];
    if (fault === 'close') return peer.cut();
    // Topics are kept per user, so the main topic is added when a user asks for the list, before
    // the query is answered.
    if (hasMainTopic && event === QUERY_TOPICS_EVENT) {
      topics.ensure(peer.uid, { conv_id: CLOUD_MAIN_TOPIC_ID, title: CLOUD_MAIN_TOPIC_TITLE });
    }

    const isAlternate = control.dialect === 'alternate';
    let response: Fields | undefined;
    const data = fieldsOf(frame.data);
    if (fault === 'error') response = { event, code: '500', message: 'internal error', data: {} };
    else if (event === REPORT_EVENT) {
      const { id, isFinal } = storeReport(topics, peer, data);
      // Normally only the final report of a turn is confirmed, while the alternate dialect
      // confirms each one. Three reports with `isFinal` false, false and true get one response or
      // three. A report without usable IDs gets none in either case.
      if (id && (isFinal || isAlternate)) response = { event, code: '0', data: { sync_interaction_id: id } };
    } else response = answerTopicRequest(frame, { topics, uid: peer.uid, origin: peer.deviceId });

    if (!response) return;
    // Must come before the wait: a response serialized after it could show changes made in the
    // meantime.
    const text = JSON.stringify(isAlternate ? alternateResponse(response) : response);
    // Without a delay for the event, this awaits undefined and goes on almost at once.
    await delays[event];
    // A client must wait for the response to its own event.
    if (isAlternate) peer.send({ event: 'Heartbeat' });
    peer.send(text);
  };
  return {
    handle: () => false,
    upgrade: createSocketEndpoint({
      path: REPORT_PATH,
      tickets,
      control: () => control.reports,
      peers: peers.reports,
      onFrame,
    }),
  };
}

/** Returns the reported interaction's ID, and whether nothing follows for it. */
function storeReport(topics: TopicStore, { uid, deviceId }: Peer, data: Fields): { id?: string; isFinal?: boolean } {
  // Takes the first interaction of the first conversation. The empty defaults let a report without
  // either reach the ID check below, which ends it without storing anything.
  const [conversation = {}] = itemsOf(data.conversations);
  const [reported = {}] = itemsOf(conversation.interactions);
  const conv_id = textOf(conversation.conv_id);
  const sync_interaction_id = textOf(reported.sync_interaction_id);
  if (!conv_id || !sync_interaction_id) return {};

  const known = topics.find(uid, conv_id);
  // A report with points only adds them to a turn that is already stored, and leaves the topic's
  // title and the turn's content out of the update. For an unknown turn it stores nothing, but it
  // still counts as final and is confirmed.
  if (typeof reported.consumedPoints === 'number') {
    const points = { sync_interaction_id, consumedPoints: reported.consumedPoints };
    const hasTurn = known?.interactions.some((turn) => turn.sync_interaction_id === sync_interaction_id);
    if (hasTurn) topics.record(uid, { conv_id }, points, deviceId);
    return { id: sync_interaction_id, isFinal: true };
  }

  const reported_title = textOf(conversation.title) ?? conv_id;
  // A report that only repeats the previous report's title must not undo a rename.
  const keepsTitle = known && (known.reported_title === reported_title || isCloudMainTopicConvId(conv_id));
  // Suppose "A" was reported and the topic was then renamed to "B". Another report with "A" keeps
  // "B", while one with "C" sets the title to "C". A known main topic keeps its title whatever is
  // reported.
  const topic: TopicFields = {
    conv_id,
    title: keepsTitle ? known.title : reported_title,
    reported_title,
    sandboxtype: textOf(data.sandboxtype) ?? 'cloud',
    device_name: textOf(data.device_name),
    workspace: textOf(conversation.workspace),
    permission_mode: textOf(conversation.permission_mode),
  };
  const query = fieldsOf(reported.query);
  const response = fieldsOf(reported.response);
  const directives = itemsOf(response.directives) as unknown as Directive[];
  // A missing status counts as 0. `created_at` is left out unless the desktop sent its own time as
  // a number, so that no undefined member is passed on.
  const interaction: InteractionFields = {
    sync_interaction_id,
    status: Number(reported.status ?? 0),
    ...(typeof reported.local_created_at === 'number' && { created_at: reported.local_created_at }),
    query: { content: textOf(query.content) ?? '', metadata: fieldsOf(query.metadata) },
    response: { content: textOf(response.content) ?? '', directives: [...directives] },
  };
  topics.record(uid, topic, interaction, deviceId);
  // The first streaming text decides, and only the boolean true counts. A report without such a
  // directive is stored but not final.
  const isFinal = payloadsOf(directives, STREAMING_TEXT_HEADER)[0]?.isFinal === true;
  return { id: sync_interaction_id, isFinal };
}
