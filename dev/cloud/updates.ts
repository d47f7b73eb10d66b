import { createHash } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { type CloudModule, readJson, requestUrl, sendJson } from './http.ts';
import { defineService, type ServiceDeps } from './service.ts';

const UPDATE_PATHS = {
  pages: '/market/v1/pages/query',
  feed: '/updates/feed.json',
  installer: '/updates/installer',
  file: '/updates/files/PelvoDevu-Setup.exe',
};

const INSTALLER_BYTES = 4 * 1024 * 1024;

export interface UpdateControl {
  /** The latest release. Empty if none is offered. */
  updateVersion: string;
  /** Makes the download stall halfway, fail its checksum, or redirect to plain HTTP. */
  installerFault?: 'stalled' | 'changed' | 'unencrypted';
}

/** Offers the release set in `control.updateVersion`, with an installer that tests can run. */
export const updateService = defineService({
  control: (): UpdateControl => ({ updateVersion: '' }),
  addresses: ({ https }) => ({ updatePages: https + UPDATE_PATHS.pages }),
  create: createUpdateService,
});

function createUpdateService({ tickets, control }: ServiceDeps<UpdateControl>): CloudModule {
  return {
    async handle(request, response) {
      const { pathname } = requestUrl(request);
      const origin = `https://${request.headers.host}`;
      switch (pathname) {
        case UPDATE_PATHS.pages: {
          const { clientVersion } = await readJson(request);
          if (!tickets.check(String(request.headers.businesscredential), 'credential') || !clientVersion) {
            sendJson(response, 401, { code: 'INVALID_CREDENTIAL', desc: 'The credential is not valid' });
            return true;
          }
          const contents = [{ itemValue: origin + UPDATE_PATHS.feed }];
          sendJson(response, 200, { code: '0', pages: control.updateVersion ? [{ columns: [{ contents }] }] : [] });
          return true;
        }
        case UPDATE_PATHS.feed: {
          const installer = buildInstaller(control.updateVersion);
          sendJson(response, 200, {
            version: control.updateVersion,
            win: {
              url: origin + UPDATE_PATHS.installer,
              sha256: createHash('sha256').update(installer).digest('hex'),
              size: installer.length,
            },
            updateLog: [
              {
                publishedAt: '2025-12-18T08:00:00Z',
                notesList: ['任务列表支持按文件夹分组', '长对话打开更快', '修复了夜间模式下表格看不清的问题'],
              },
              { version: '1.0.0', publishedAt: '2025-11-03T08:00:00Z', notesList: ['PelvoDevu 正式发布'] },
            ],
          });
          return true;
        }
        case UPDATE_PATHS.installer: {
          const site = control.installerFault === 'unencrypted' ? `http://${request.headers.host}` : '';
          response.writeHead(302, { Location: site + UPDATE_PATHS.file }).end();
          return true;
        }
        case UPDATE_PATHS.file: {
          const installer = buildInstaller(control.updateVersion);
          const half = installer.length / 2;
          response.writeHead(200, {
            'Content-Length': installer.length,
            'Content-Disposition': `attachment; filename*=UTF-8''${encodeURIComponent('PelvoDevu 安装程序.exe')}`,
          });
          response.write(installer.subarray(0, half));
          while (control.installerFault === 'stalled' && !response.destroyed) await sleep(20);
          const rest = Buffer.from(installer.subarray(half));
          if (control.installerFault === 'changed') rest.write('#');
          response.end(rest);
          return true;
        }
        default:
          return false;
      }
    },
  };
}

/**
 * A shell script that writes its version and arguments to "installed.txt" and then runs until a file "cancelled" is put
 * beside it, like an installer whose dialog is open. Padded to `INSTALLER_BYTES`.
 */
function buildInstaller(version: string): Buffer {
  const script = `#!/bin/sh
for argument; do case "$argument" in /INSTDIR=*) folder="\${argument#/INSTDIR=}" ;; esac; done
printf '%s\\n' 'PelvoDevu ${version}' "$@" > "$folder/installed.txt"
while [ -d "$folder" ] && [ ! -e "$folder/cancelled" ]; do sleep 0.1; done
exit 0
`;
  const installer = Buffer.alloc(INSTALLER_BYTES, '\n');
  installer.write(script);
  return installer;
}
