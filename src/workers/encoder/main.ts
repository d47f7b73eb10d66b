import { parentPort } from 'node:worker_threads';
import type { OfficeEncodeReply, OfficeEncodeRequest } from '#shared/files/office-messages';
import { errorMessage } from '#shared/lib/errors';

const port = parentPort;
if (!port) throw new Error('Office 编码 Worker 缺少通信端口');

port.on('message', (request: OfficeEncodeRequest) => port.postMessage(encode(request)));

function encode({ id, bytes }: OfficeEncodeRequest): OfficeEncodeReply {
  try {
    return { id, content: Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64') };
  } catch (error) {
    return { id, error: errorMessage(error) };
  }
}
