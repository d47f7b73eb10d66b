/*
 * Turns a text or file to check into the request body for the moderation service. The text builder
 * serves questions and answers alike, while the file builder uses different field names for each
 * kind of file. Every body carries the `extra` string made from the current credentials, so it
 * must be built with the credentials the request is sent under.
 */
import { randomUUID } from 'node:crypto';
import { APP_USER_MODEL_ID, BUILD_FLAVOR } from '#core/base';
import { RISK_DEVICE_TYPE } from '#shared/account/protocol';
import { formatTimestamp } from '#shared/lib/format-time';
import type { MarketAuth } from '../market/market-auth.ts';
import { audioEncodingForFile, type RiskFileKind } from './file-kind.ts';

/**
 * Debug builds report a package name of their own.
 */
const PACKAGE_NAME = BUILD_FLAVOR === 'debug' ? `${APP_USER_MODEL_ID}.debug` : APP_USER_MODEL_ID;
const MAX_SESSION_ID = 128;
const MAX_MEDIA_NAME = 128;
const MAX_FILE_NAME = 64;

export interface TextToCheck {
  /** Set when checking a question. */
  questionText?: string;
  /** Set when checking part of an answer. */
  answerText?: string;
  textStatus: 'partial' | 'complete';
  sessionId: string;
  seqNo: number;
}

export interface FileToCheck {
  kind: RiskFileKind;
  name: string;
  /** URL from which the service downloads the file. */
  url: string;
  mimeType?: string;
  /** Who supplied the file. */
  source: string;
  sessionId?: string;
}

export function buildModerateBody(text: TextToCheck, auth: MarketAuth): object {
  const { questionText = '', answerText = '', textStatus, sessionId, seqNo } = text;
  // Compares with undefined, not with an empty string, so an answer part that is still empty
  // counts as an answer.
  const textSource = text.answerText === undefined ? 'question' : 'answer';
  return {
    sessionID: sessionId,
    seqNo,
    questionText,
    answerText,
    textSource,
    textStatus,
    language: 'zh-CN',
    extra: buildExtra(auth),
  };
}

export function buildModerateFileBody(file: FileToCheck, auth: MarketAuth): object {
  const { kind, name, url, source, mimeType } = file;
  const taskID = buildFileTaskId(source);
  const extra = buildExtra(auth);
  // Trimming comes before cutting, so leading spaces don't use up the 128 characters. A blank id
  // becomes empty, and the field is then left out altogether.
  const sessionID = file.sessionId?.trim().slice(0, MAX_SESSION_ID);
  const session = sessionID ? { sessionID } : {};
  // Only the video and audio bodies carry the session id. Names are cut to 128 characters for
  // images and videos, and to 64 for other files.
  switch (kind) {
    case 'image':
      return { taskID, imageURLs: [{ name: name.slice(0, MAX_MEDIA_NAME), url }], imageSource: source, extra };
    case 'video': {
      const video = { name: name.slice(0, MAX_MEDIA_NAME), videoPath: url, videoSource: source };
      return { taskID, ...video, syncRequest: true, ...session, extra };
    }
    case 'audio': {
      const encoding = audioEncodingForFile(name, mimeType);
      // The kind may say audio for formats such as ogg that have no encoding here. Throwing
      // prevents a request with an encoding the service doesn't accept.
      if (!encoding) throw new Error(`不支持的音频编码（接口仅支持 pcm/aac/amr/mp3）: ${name}`);
      return { taskID, url, encoding, audioSource: source, syncRequest: true, ...session, extra };
    }
    case 'file':
      return { taskID, fileName: name.slice(0, MAX_FILE_NAME), filePath: url, fileSource: source, extra };
  }
}

function buildFileTaskId(source: string): string {
  // The random part gives each check its own id, even when the same file is checked twice.
  return `${source}-${randomUUID()}`;
}

/** Builds the body's `extra` field: a JSON string that identifies the user and the device. */
export function buildExtra({ uid, deviceId }: MarketAuth, now = new Date()): string {
  // The result is a string, so it ends up as JSON nested inside the JSON body. `now` can be passed
  // in to get a fixed timestamp.
  return JSON.stringify({
    deviceType: RISK_DEVICE_TYPE,
    isKidsMode: false,
    packageName: PACKAGE_NAME,
    deviceId,
    userId: uid,
    timeStamp: formatTimestamp(now),
  });
}
