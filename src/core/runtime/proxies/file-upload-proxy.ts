import type { Log } from '#core/base';
import { type CloudAccess, requestCloud, relayResponse } from './cloud-call.ts';
import { LocalServer } from './local-server.ts';
import { upstreamUrl } from './upstream.ts';

export interface FileUploadProxyDeps extends CloudAccess {
  token(): string;
  pipePath: string;
  uploadBase(): string;
  log: Log;
}

/** Streams the gateway's file uploads to the cloud without buffering them. */
export function createFileUploadProxy(deps: FileUploadProxyDeps): LocalServer {
  const { token, pipePath, uploadBase, log, ...access } = deps;
  return new LocalServer({
    tag: '[upload-proxy]',
    name: '文件上传代理',
    internalError: '上传代理内部错误',
    listenError: '管道监听失败',
    pipePath,
    token,
    log,
    async handle(request, response) {
      const url = upstreamUrl(uploadBase(), request.url ?? '/');
      await relayResponse(await requestCloud(request, response, { ...access, url, body: request }), response);
    },
  });
}
