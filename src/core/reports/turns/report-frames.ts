// Members that are undefined are left out when a frame is serialized.
import { textOf } from '#shared/lib/fields';
import {
  FILE_INFO_HEADER,
  STREAMING_TEXT_HEADER,
  type ItemHeader,
  type TopicPermissionMode,
  INTERACTION_STATUS,
  REPORT_EVENT,
} from '#shared/mirror/ids';
import { CARD_ANSWER_HEADER, CARD_HEADER, DOCUMENT_CARD_HEADER, IMAGE_CARD_HEADER } from '#shared/mirror/protocol';
import { wireAnswers } from '../topics/request-frames.ts';
import type { ReportDevice } from '../topics/types.ts';
import type {
  ReportArtifact,
  ReportAskUserCard,
  ReportAskUserResponse,
  ReportTurnSnapshot,
  ReportTurnState,
} from './turn-state.ts';
import type { ReportReference } from './types.ts';

export interface ReportFrameOptions {
  isFinal: boolean;
  status?: number;
  isExperiencePlan?: boolean;
  /** Replace the answer and the reasoning in a final frame. */
  finalText?: string;
  finalReasoningText?: string;
}

const nameFirst = ({ name, namespace }: ItemHeader) => ({ name, namespace });

/** `permissionMode` is the topic's present one, or the report would undo the user's last choice on other devices. */
function envelope<I>(
  turn: ReportTurnSnapshot,
  device: ReportDevice,
  permissionMode: TopicPermissionMode,
  interaction: I,
  isExperiencePlan = true,
) {
  const isLocal = turn.sandboxType === 'local';
  const { workspace, workspaceName } = turn;
  return {
    event: REPORT_EVENT,
    data: {
      type: turn.type,
      sandboxtype: isLocal ? device.deviceId : turn.sandboxType,
      device_id: device.deviceId,
      device_type: 'WinPC',
      app_name: 'com.quendra.pelvodevu',
      device_name: device.deviceName,
      isExperiencePlan,
      conversations: [
        {
          conv_id: turn.convId,
          title: textOf(turn.title) ?? turn.convId,
          ...(isLocal && { workspace, workspaceName, permission_mode: permissionMode }),
          interactions: [interaction],
        },
      ],
    },
  };
}

/** Builds a complete snapshot of the turn. */
export function buildReportConversationsFrame(
  turn: ReportTurnState,
  device: ReportDevice,
  permissionMode: TopicPermissionMode,
  options: ReportFrameOptions,
) {
  const directives = [
    buildStreamingDirective(turn, options),
    ...turn.askUserCards.map(buildAskUserDirective),
    ...turn.askUserResponses.map((response) => buildAskUserResponseDirective(response, device)),
    ...buildArtifactDirectives(turn.artifacts),
  ];
  const interaction = {
    sync_interaction_id: turn.syncInteractionId,
    query: { content: turn.query, metadata: { attachments: turn.queryAttachments } },
    response: { directives, content: '', tool_calls: [], metadata: { attachments: [] } },
    status: options.status ?? INTERACTION_STATUS.normal,
    local_created_at: turn.localCreatedAt,
  };
  return envelope(turn, device, permissionMode, interaction, options.isExperiencePlan);
}

export function buildConsumedPointsReportFrame(
  turn: ReportTurnSnapshot & { consumedPoints: number },
  device: ReportDevice,
  permissionMode: TopicPermissionMode,
  { isExperiencePlan }: { isExperiencePlan?: boolean } = {},
) {
  const interaction = { sync_interaction_id: turn.syncInteractionId, consumedPoints: turn.consumedPoints };
  return envelope(turn, device, permissionMode, interaction, isExperiencePlan);
}

function buildStreamingDirective(turn: ReportTurnState, options: ReportFrameOptions) {
  const { isFinal, status, finalText = turn.output, finalReasoningText = turn.thinking } = options;
  const text = isFinal ? finalText : turn.output;
  const finalStep = status ? '任务已停止' : '任务处理已完成~';
  return {
    header: nameFirst(STREAMING_TEXT_HEADER),
    payload: {
      contextText: text,
      isFinal,
      isStart: !turn.started,
      reasoningText: isFinal ? finalReasoningText : turn.thinking,
      stepInfo: isFinal ? finalStep : '任务正在处理中，请稍后~',
      streamingText: text,
      streamingTextId: turn.streamingTextId,
      reference: buildStreamingReference(turn.references),
      ...(isFinal && { retInfo: { searchParam: { retCode: 0 }, type: 'searchAgent' } }),
    },
  };
}

function buildStreamingReference(references: readonly ReportReference[]) {
  const items = references.map(({ url, title, source }) => ({
    card: {
      type: 'leftPictureRightText',
      params: { link: { webLink: { startMode: 0, url } }, title, subTitle: source },
    },
    params: source ? { name: source, source } : {},
  }));
  return items.length > 0 ? { items } : undefined;
}

function buildAskUserDirective({ source, expiresAt, askUserId, questions }: ReportAskUserCard) {
  const ordered = questions.map(({ question_id, header, question, multi_select, tool, options, text_input }) => ({
    question_id,
    header,
    question,
    multi_select,
    tool,
    options,
    text_input,
  }));
  return {
    header: CARD_HEADER,
    payload: { source, expires_at: expiresAt, ask_user_id: askUserId, questions: ordered },
  };
}

function buildAskUserResponseDirective(
  { userCancel, askUserId, answers }: ReportAskUserResponse,
  device: ReportDevice,
) {
  return {
    header: CARD_ANSWER_HEADER,
    payload: {
      user_cancel: userCancel,
      responder_device_id: device.deviceId,
      ask_user_id: askUserId,
      answers: wireAnswers(answers),
    },
  };
}

function buildArtifactDirectives(artifacts: readonly ReportArtifact[]) {
  return artifacts.flatMap((artifact): object[] =>
    artifact.kind === 'image'
      ? [buildDisplayQVXCardDataDirective(artifact)]
      : [buildDisplayDocumentCardDirective(artifact), buildUpdateFileInfoDirective(artifact)],
  );
}

function buildDisplayQVXCardDataDirective({ taskId, url }: ReportArtifact) {
  const cardParams = { taskImageId: taskId, templateData: { dataMap: { ImageId: url } } };
  return { header: nameFirst(IMAGE_CARD_HEADER), payload: { cardParams } };
}

function buildDisplayDocumentCardDirective({ taskId, name, fileType = 'bin' }: ReportArtifact) {
  return { header: nameFirst(DOCUMENT_CARD_HEADER), payload: { taskFileId: taskId, fileName: name, fileType } };
}

function buildUpdateFileInfoDirective({ name, url, taskId, fileSize, fileType = 'bin' }: ReportArtifact) {
  const fileResultInfo = { fileName: name, fileSize, fileType, path: url, previewPath: url, taskFileId: taskId };
  return { header: nameFirst(FILE_INFO_HEADER), payload: { fileResultInfo, fileSize, retCode: '0' } };
}
