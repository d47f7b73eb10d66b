// Members that are undefined are left out when a frame is serialized.
import { type Fields, numericOf, textOf } from '#shared/lib/fields';
import {
  CARD_ANSWER_HEADER,
  DELETE_TOPICS_EVENT,
  DELETE_TOPIC_EVENT,
  INVOKE_RSP_EVENT,
  QUERY_CONVERSATIONS_EVENT,
  QUERY_TOPICS_EVENT,
  TOPIC_PROPERTY_UPDATE_EVENT,
  TOPIC_READ_EVENT,
  UPDATE_TOPIC_TITLE_EVENT,
} from '#shared/mirror/protocol';
import type { MobileInvokeRsp, ReportAskUserAnswer, ReportDevice, TopicTarget } from './types.ts';

export const DEFAULT_PAGE_SIZE = 50;

export interface TopicRequestFrame {
  event: string;
  data: Fields;
}

/** The cloud knows this computer's topics by its device id. */
function sideOf(device: ReportDevice, sandboxType: string | undefined): string {
  const side = textOf(sandboxType) ?? 'cloud';
  return side === 'local' ? device.deviceId : side;
}

const deviceFields = ({ deviceId, deviceName }: ReportDevice) => ({ device_id: deviceId, device_name: deviceName });

const sideFields = (device: ReportDevice, sandboxType: string | undefined) => ({
  sandboxtype: sideOf(device, sandboxType),
  ...deviceFields(device),
});

export function wireAnswers(answers: readonly ReportAskUserAnswer[]): ReportAskUserAnswer[] {
  return answers.map(({ question_id, selected_options, custom_text }) => ({
    question_id,
    selected_options,
    ...(custom_text && { custom_text }),
  }));
}

export function buildQueryTopicsFrame(
  device: ReportDevice,
  options: { lastMessageAt?: number; queryFlag?: string; pageSize?: number; sandboxType?: string },
): TopicRequestFrame {
  const { lastMessageAt, queryFlag = 'old', pageSize = DEFAULT_PAGE_SIZE, sandboxType = 'cloud' } = options;
  const cursor = String(numericOf(lastMessageAt) ?? Date.now());
  const paging = { page_size: Math.max(1, pageSize), last_message_at: cursor, query_flag: queryFlag };
  return { event: QUERY_TOPICS_EVENT, data: { sandboxtype: sandboxType, ...deviceFields(device), ...paging } };
}

export function buildQueryConversationsFrame(
  device: ReportDevice,
  options: TopicTarget & { page: number; pageSize?: number; lastSeq?: number },
): TopicRequestFrame {
  const { convId, sandboxType, page, pageSize = DEFAULT_PAGE_SIZE, lastSeq } = options;
  const paging = { page: Math.max(1, page), page_size: Math.max(1, pageSize), last_seq: numericOf(lastSeq) };
  return {
    event: QUERY_CONVERSATIONS_EVENT,
    data: { ...sideFields(device, sandboxType), conv_id: convId.trim(), ...paging },
  };
}

export function buildTopicReadFrame(
  device: ReportDevice,
  { convId, sandboxType, syncInteractionId = '', seq }: TopicTarget & { syncInteractionId?: string; seq?: number },
): TopicRequestFrame {
  const position = { sync_interaction_id: syncInteractionId.trim(), seq: numericOf(seq) };
  return {
    event: TOPIC_READ_EVENT,
    data: { conv_id: convId.trim(), sandboxtype: sideOf(device, sandboxType), ...position },
  };
}

export function buildStandaloneInvokeRspFrame(
  device: ReportDevice,
  options: MobileInvokeRsp & { sandboxType?: string },
): TopicRequestFrame {
  const payload = {
    user_cancel: options.userCancel === true,
    responder_device_id: device.deviceId,
    ask_user_id: options.askUserId.trim(),
    sync_interaction_id: textOf(options.syncInteractionId),
    answers: wireAnswers(options.answers),
  };
  const side = sideFields(device, textOf(options.sandboxType) ?? 'local');
  const events = [{ header: CARD_ANSWER_HEADER, payload }];
  return { event: INVOKE_RSP_EVENT, data: { ...side, conv_id: options.convId.trim(), events } };
}

export function buildUpdateTopicTitleFrame(
  device: ReportDevice,
  { convId, sandboxType, title }: TopicTarget & { title: string },
): TopicRequestFrame {
  return { event: UPDATE_TOPIC_TITLE_EVENT, data: { ...sideFields(device, sandboxType), conv_id: convId, title } };
}

export function buildTopicPropertyUpdateFrame(
  device: ReportDevice,
  { convId, permissionMode }: { convId: string; permissionMode: string },
): TopicRequestFrame {
  const data = { ...deviceFields(device), conv_id: convId, permission_mode: permissionMode };
  return { event: TOPIC_PROPERTY_UPDATE_EVENT, data };
}

export function buildDeleteTopicFrame(device: ReportDevice, { convId, sandboxType }: TopicTarget): TopicRequestFrame {
  return { event: DELETE_TOPIC_EVENT, data: { ...sideFields(device, sandboxType), conv_id: convId } };
}

export function buildDeleteTopicsFrame(
  device: ReportDevice,
  { convIds, sandboxType }: { convIds: string[]; sandboxType?: string },
): TopicRequestFrame {
  return { event: DELETE_TOPICS_EVENT, data: { ...sideFields(device, sandboxType), conv_ids: convIds } };
}
