import { join } from 'node:path';
import { formatLogTime, maskCredentialInJson, type Logger } from '#core/base';
import type { FrameObserver } from './transport.ts';

const FILE_NAME = 'e2a-messages.log';
const MAX_FRAME_LENGTH = 8_000;

/** Logs one line for each frame exchanged with the agent, for debugging. */
export function createE2aFrameSink(log: Pick<Logger, 'info' | 'writeRaw' | 'logDir'>): FrameObserver {
  log.info(`E2A 帧流量日志已启用：${join(log.logDir, '<YYYY-MM-DD>', FILE_NAME)}`);
  return (direction, frame) => {
    const text = maskCredentialInJson(frame, MAX_FRAME_LENGTH);
    log.writeRaw(FILE_NAME, `${formatLogTime()} [${direction}] ${text}`);
  };
}
