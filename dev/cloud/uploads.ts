import { createHash, randomUUID } from 'node:crypto';
import { type IncomingMessage } from 'node:http';
import { extname } from 'node:path';
import { type CloudModule, readJson, requestUrl, sendJson } from './http.ts';
import { defineService, type ServiceDeps } from './service.ts';

export const UPLOAD_PATHS = { base: '/quarn/v1', files: '/quarn/files/' };

interface StoredFile {
  name: string;
  size: number;
  sha256: string;
  expiresAt: number;
  body?: Buffer;
}

const MIME_TYPES: Record<string, string> = {
  '.md': 'text/markdown',
  '.pdf': 'application/pdf',
  '.png': 'image/png',
  '.txt': 'text/plain',
};

interface UploadControl {
  /** Makes every new upload fail with status 500. */
  isUploadBroken: boolean;
}

/**
 * Accepts uploads in three steps (init, PUT, complete) and serves the files by URL. The alternate dialect leaves out
 * what has a default.
 */
export const uploadService = defineService({
  control: (): UploadControl => ({ isUploadBroken: false }),
  addresses: ({ https }) => ({ fileUpload: https + UPLOAD_PATHS.base }),
  create: createUploadService,
});

function createUploadService({ tickets, control }: ServiceDeps<UploadControl>): CloudModule {
  const files = new Map<string, StoredFile>();

  const announce = (body: Record<string, unknown>, origin: string) => {
    const { name, size, sha256, expireTimeSeconds } = body;
    if (typeof name !== 'string' || typeof size !== 'number' || typeof sha256 !== 'string') return undefined;
    const fileId = randomUUID();
    files.set(fileId, { name, size, sha256, expiresAt: Date.now() + Number(expireTimeSeconds) * 1000 });
    const uploadUrl = `${origin}${UPLOAD_PATHS.files}${fileId}`;
    if (control.dialect === 'alternate') return { fileId, uploadUrl };
    return { fileId, uploadUrl, method: 'PUT', headers: { 'x-file-digest': sha256 } };
  };

  const receive = async (file: StoredFile, request: IncomingMessage): Promise<boolean> => {
    const hash = createHash('sha256');
    const chunks: Buffer[] = [];
    for await (const chunk of request as AsyncIterable<Buffer>) {
      hash.update(chunk);
      chunks.push(chunk);
    }
    const body = Buffer.concat(chunks);
    const isIntact = body.length === file.size && hash.digest('hex') === file.sha256;
    if (isIntact) file.body = body;
    return isIntact;
  };

  return {
    async handle(request, response) {
      const { pathname } = requestUrl(request);
      const origin = `https://${request.headers.host}`;
      if (pathname.startsWith(UPLOAD_PATHS.files)) {
        const file = files.get(pathname.slice(UPLOAD_PATHS.files.length));
        if (!file || file.expiresAt < Date.now()) sendJson(response, 403, { code: 'UNKNOWN_FILE' });
        else if (request.method === 'PUT') {
          const isAnnounced = control.dialect === 'alternate' || request.headers['x-file-digest'] === file.sha256;
          const isIntact = isAnnounced && (await receive(file, request));
          sendJson(response, isIntact ? 200 : 400, { code: isIntact ? '0' : 'DIGEST_DIFFERS' });
        } else if (file.body) response.writeHead(200, { 'Content-Type': mimeType(file.name) }).end(file.body);
        else sendJson(response, 404, { code: 'NOT_SENT_YET' });
        return true;
      }
      if (!pathname.startsWith(`${UPLOAD_PATHS.base}/`)) return false;

      const body = await readJson(request);
      if (!tickets.check(String(request.headers.businesscredential), 'credential')) {
        sendJson(response, 401, { code: 'INVALID_CREDENTIAL' });
        return true;
      }
      if (control.isUploadBroken) {
        sendJson(response, 500, { code: 'INTERNAL_ERROR' });
        return true;
      }
      const announced = pathname.endsWith('/init') ? announce(body, origin) : undefined;
      const sent = pathname.endsWith('/complete') ? files.get(String(body.fileId)) : undefined;
      if (announced) sendJson(response, 200, announced);
      else if (sent?.body) {
        sendJson(response, 200, {
          fileUrl: `${origin}${UPLOAD_PATHS.files}${String(body.fileId)}`,
          ...(control.dialect === 'usual' && { mimeType: mimeType(sent.name) }),
        });
      } else sendJson(response, 400, { code: 'INVALID_REQUEST' });
      return true;
    },
  };
}

function mimeType(name: string): string {
  return MIME_TYPES[extname(name).toLowerCase()] ?? 'application/octet-stream';
}
