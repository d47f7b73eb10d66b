/*
 * Reads frames sent by the phone and returns signals, ids or yes-or-no answers. The extractors for
 * prompts, stops and card answers check the method first, and give undefined for another method or
 * a missing conversation or task id. Many values can stand in several places, and the order in
 * which these are tried decides which one wins, so that order is part of the behaviour. One
 * function writes to the frame: it fills in a missing workspace.
 */
import { nameOfUrl } from '#core/reports';
import { permissionProfileFromMobileClientVariable } from '#shared/chat/permission';
import { restoreVisibleUserText } from '#shared/chat/user-context';
import { fileTypeOf } from '#shared/files/preview-kinds';
import { type Fields, fieldsOf, firstText, idOf, isFields, itemsOf, textOf } from '#shared/lib/fields';
import { messageParts, textFromParts } from '#shared/mirror/frames';
import { originTaskIdFromMobileHitlTaskId } from '#shared/mirror/ids';
import { findNamedDirectivePayload, hitlResolvedFromInvokeRspPayload, invokeRspPayloadFromCommands } from './cards.ts';
import { ANSWER_HEADERS, firstId, STREAM_METHOD } from './parts.ts';
import type { MobileFile, SignalOf } from './signals.ts';

/** The session id of frames that belong to no conversation. */
const NO_CONVERSATION = '00000000';

const variablesOf = (part: Fields) => fieldsOf(fieldsOf(part.data).variables);
const clientVariablesOf = (part: Fields) => fieldsOf(variablesOf(part).clientVariables);
/**
 * The workspace may be a plain string or a record with a path.
 */
const workspacePathOf = ({ workspace }: Fields) => firstId(workspace, fieldsOf(workspace).path);

export function extractInboundMobileUser(frame: Fields): SignalOf<'user'> | undefined {
  const { params } = frame;
  if (frame.method !== STREAM_METHOD || !isFields(params)) return undefined;
  const parts = messageParts(frame);
  const files = filesFromParts(parts);
  const text = restoreVisibleUserText(textFromParts(parts).trim()).trim();
  const convId = firstId(frame.conversationId, params.sessionId);
  const taskId = firstId(params.id, frame.id);
  // Files alone make a prompt, but without both ids it can't be assigned to a turn.
  if ((!text && files.length === 0) || !convId || !taskId) return undefined;

  // Each part can bring variables of its own. The first usable value wins for the workspace and
  // for the permission separately, so the two may come from different parts.
  const variables = parts.map(clientVariablesOf);
  const workspacePath = variables.map(workspacePathOf).find(Boolean);
  const permissionProfile = variables
    .map(({ permission }) => permissionProfileFromMobileClientVariable(permission))
    .find(Boolean);
  const syncInteractionId = idOf(frame.syncInteractionId) ?? idOf(frame.sync_interaction_id);
  const senderDeviceId = textOf(frame.deviceId);
  const senderDeviceType = mobileFrameSenderDeviceType(frame);
  return {
    kind: 'user',
    convId,
    taskId,
    text,
    ...(files.length > 0 && { files }),
    ...(workspacePath && { workspacePath }),
    ...(permissionProfile && { permissionProfile }),
    ...(syncInteractionId && { syncInteractionId }),
    ...(senderDeviceId && { senderDeviceId }),
    ...(senderDeviceType && { senderDeviceType }),
  };
}

function filesFromParts(parts: Fields[]): MobileFile[] {
  // Keyed by address, so that a repeated file counts once and keeps the name and place of its
  // first mention.
  const files = new Map<string, MobileFile>();
  for (const part of parts) {
    const kind = textOf(part.kind)?.toLowerCase();
    // Text and data parts are skipped even if they have a file field. Other kinds, such as
    // 'image', need a file record, while a part of kind 'file' may hold the fields itself.
    if (kind === 'text' || kind === 'data' || (kind !== 'file' && !isFields(part.file))) continue;
    const file = isFields(part.file) ? part.file : part;
    const url = firstId(file.uri, file.fileUrl, file.url);
    if (!url || !/^https?:\/\//i.test(url) || files.has(url)) continue;
    const name = firstId(file.name, file.fileName) ?? nameOfUrl(url, 'file');
    const mimeType = textOf(file.mimeType) ?? fileTypeOf(name).mime;
    const fileId = firstId(file.fileId, file.id);
    files.set(url, { name, url, ...(mimeType && { mimeType }), ...(fileId && { fileId }) });
  }
  return [...files.values()];
}

export function mobileFrameSenderDeviceType(frame: Fields): string | undefined {
  const named = messageParts(frame).map((part) => textOf(fieldsOf(variablesOf(part).systemVariables).device_type));
  // The frame's own device type wins over those named in its parts.
  return textOf(frame.deviceType) ?? named.find(Boolean);
}

export function extractInboundMobileCancel(
  frame: Fields,
  resolveTaskConversation: (taskId: string) => string | undefined,
): SignalOf<'assistant-stopping'> | undefined {
  if (frame.method !== 'tasks/cancel') return undefined;
  const params = fieldsOf(frame.params);
  const taskId = firstId(params.id, frame.taskId, frame.id);
  if (!taskId) return undefined;
  // The frame's sessionId comes last because it may differ from the conversation of the task. The
  // lookup runs even if an earlier candidate wins, since arguments are evaluated before the call.
  const convId = firstId(frame.conversationId, params.sessionId, resolveTaskConversation(taskId), frame.sessionId);
  return convId ? { kind: 'assistant-stopping', convId, taskId } : undefined;
}

/** Returns the payload of the answer to a card, wherever the frame has it. */
function findInvokeRspPayload(frame: Fields): Fields | undefined {
  for (const part of messageParts(frame)) {
    const { commands, events } = fieldsOf(part.data);
    // Within a part, commands go before events. The costlier search of the whole frame follows
    // only if no part has an answer.
    const payload = invokeRspPayloadFromCommands(commands) ?? invokeRspPayloadFromCommands(events);
    if (payload) return payload;
  }
  // Here the order of the headers decides, not the position in the frame: an answer under the
  // first header wins even if one under the second stands before it.
  return ANSWER_HEADERS.map((header) => findNamedDirectivePayload(frame, header)).find(Boolean);
}

export function extractInboundMobileHitlRsp(frame: Fields): SignalOf<'hitl-resolved'> | undefined {
  if (frame.method !== STREAM_METHOD) return undefined;
  const params = fieldsOf(frame.params);
  const convId = firstId(frame.conversationId, params.sessionId, frame.sessionId);
  const taskId = firstId(params.id, frame.id, frame.taskId);
  const payload = findInvokeRspPayload(frame);
  if (!convId || !taskId || !payload) return undefined;
  // An answer arrives under a task id of its own, which is mapped back to the turn that asked, as
  // from t_hitl_1 to t.
  return hitlResolvedFromInvokeRspPayload(payload, { convId, taskId: originTaskIdFromMobileHitlTaskId(taskId) });
}

export function isPluginSkillRequest(frame: Fields): boolean {
  return !firstText(frame.msgType) && Boolean(textOf(frame.bundleName) && textOf(frame.functionName));
}

export function isPluginSkillResponse(frame: Fields): boolean {
  // A frame with a method is ruled out, so a call that also has an event field isn't taken for a
  // response.
  return !firstText(frame.msgType, frame.method) && firstText(frame.event) !== undefined;
}

/** Returns the frame's own object, not a copy. */
function cloudFrameClientVariables(frame: Fields): Fields | undefined {
  return messageParts(frame)
    .map((part) => variablesOf(part).clientVariables)
    .find(isFields);
}

export function mobileFrameConversationKey(frame: Fields): string {
  // Here the session in params wins over conversationId, the reverse of the order for prompts,
  // stops and card answers. A frame with neither gives an empty string.
  return firstId(fieldsOf(frame.params).sessionId, frame.conversationId) ?? '';
}

export function mobileFrameConversationKeys(frame: Fields): string[] {
  const events = messageParts(frame).flatMap((part) => itemsOf(fieldsOf(part.data).events));
  const named = [
    fieldsOf(frame.params).sessionId,
    frame.conversationId,
    ...events.map(({ payload }) => fieldsOf(payload).conv_id),
  ];
  // Duplicates collapse into their first place: a session 'c', a conversation 'c' and an event for
  // 'd' give ['c', 'd'].
  return [...new Set(named.flatMap((key) => textOf(key) ?? []))].filter((key) => key !== NO_CONVERSATION);
}

function hasUserContent(frame: Fields): boolean {
  // One part that isn't data is enough. A part without a kind counts as content too, because
  // undefined differs from 'data'.
  return frame.method === STREAM_METHOD && messageParts(frame).some(({ kind }) => kind !== 'data');
}

export function mobileFrameNeedsDefaultWorkspace(frame: Fields): boolean {
  const variables = cloudFrameClientVariables(frame);
  // Without client variables the answer is no, since applyMissingWorkspaceDefault would have
  // nowhere to write the path.
  return hasUserContent(frame) && variables !== undefined && !workspacePathOf(variables);
}

/** Changes the frame in place. Returns whether it did. */
export function applyMissingWorkspaceDefault(frame: Fields, hostPath: string): boolean {
  const variables = cloudFrameClientVariables(frame);
  // A workspace that is already named is kept, so a second call on the same frame finds the path
  // set by the first and returns false.
  if (!hostPath.trim() || !variables || workspacePathOf(variables)) return false;
  variables.workspace = hostPath.trim();
  return true;
}

export interface UserTaskContext {
  taskId: string;
  sessionId?: string;
}

/** Returns the ids of a prompt, or undefined for a frame that expects no answer. */
export function extractUserTaskFrameContext(frame: Fields): UserTaskContext | undefined {
  if (!hasUserContent(frame)) return undefined;
  const params = fieldsOf(frame.params);
  const message = fieldsOf(params.message);
  const taskId = firstText(params.id, message.messageId, frame.id);
  const sessionId = firstText(params.sessionId, message.sessionId, frame.sessionId, frame.conversationId);
  // A reply must name its task but can do without a session, so only a missing task id gives
  // undefined.
  return taskId ? { taskId, ...(sessionId && { sessionId }) } : undefined;
}
