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
  return new LocalServer({
    ...deps,
    tag: '[upload-proxy]',
    name: '文件上传代理',
    internalError: '上传代理内部错误',
    listenError: '管道监听失败',
    async handle(request, response) {
      const url = upstreamUrl(deps.uploadBase(), request.url ?? '/');
      await relayResponse(await requestCloud(request, response, { ...deps, url, body: request }), response);
    },
  });
}
