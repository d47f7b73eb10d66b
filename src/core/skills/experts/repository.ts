/*
 * Answers the agent's HTTP requests for experts from the catalog. A package is downloaded into a
 * temporary folder, checked against its signature, stripped of ignored entries and then sent.
 * Failures along the way are thrown to the outer handler, which logs them and turns them into a
 * status and an error code.
 */
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { formatError, readZip, sendJson, signalOf } from '#core/base';
import { ZarnError, errorCode, errorMessage } from '#shared/lib/errors';
import { shouldIgnoreZipEntry } from '#shared/skills/gallery';
import { type SkillLog, rmInBackground } from '../folders.ts';
import { galleryFailure } from '../gallery/client.ts';
import type { Downloader } from '../install/market-install.ts';
import { checkPack } from '../packs/signature.ts';
import { createWorkDir } from '../packs/unpack.ts';
import type { ExpertCatalog } from './catalog-cache.ts';
import { type ExpertCatalogEntry, toRepoSummary } from './catalog.ts';

/**
 * "/experts/late/package?x=1" gives the id "late" and the package part, and "/experts" gives
 * neither. A deeper path or a trailing slash doesn't match.
 */
const ROUTE = /^\/experts(?:\/([^/?]+)(\/package)?)?(?:\?|$)/;

export interface RepositoryDeps {
  /** Both throw if nobody is signed in. */
  catalog(): Pick<ExpertCatalog, 'list' | 'find'>;
  userRoot(): string;
  downloader: Downloader;
  log: SkillLog;
}

/** Serves the gallery's experts to the agent: GET "/experts", "/experts/ID" and "/experts/ID/package". */
export function createRequestHandler(deps: RepositoryDeps) {
  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    try {
      await serve(request, response, deps);
    } catch (error) {
      deps.log.warn(`[expert-repo] 请求失败 ${request.url}: ${formatError(error)}`);
      // Once the headers are out, an error reply is no longer possible. Cutting the connection
      // shows the agent that the package is incomplete.
      if (response.headersSent) return void response.destroy();
      const cause = errorCode(error) ?? '';
      const isInvalid = cause === 'INVALID_PACKAGE' || cause.startsWith('ZIP_');
      // Errors of other kinds count as an unavailable repository. A full disk, for example, has
      // the code ENOSPC and is answered with 502 and REPO_UNAVAILABLE.
      const code = cause === 'EXPERT_NOT_FOUND' ? cause : isInvalid ? 'INVALID_PACKAGE' : 'REPO_UNAVAILABLE';
      const message = errorMessage(galleryFailure(error));
      sendJson(response, code === 'EXPERT_NOT_FOUND' ? 404 : 502, { error: { code, message } });
    }
  };
}

async function serve(request: IncomingMessage, response: ServerResponse, deps: RepositoryDeps): Promise<void> {
  // Another method or an unknown path leaves all three undefined, which ends in EXPERT_NOT_FOUND
  // below.
  const [route, id, isPackage] = (request.method === 'GET' && ROUTE.exec(request.url ?? '')) || [];
  if (route && !id) return sendJson(response, 200, { experts: (await deps.catalog().list()).map(toRepoSummary) });
  // Decoding comes after the route match, so an encoded slash stays part of the id.
  const entry = id && (await deps.catalog().find(decodeURIComponent(id)));
  if (!entry) throw new ZarnError('专家不存在或已下架', 'EXPERT_NOT_FOUND');
  if (isPackage) await sendPackage(entry, response, deps);
  else sendJson(response, 200, toRepoSummary(entry));
}

async function sendPackage(entry: ExpertCatalogEntry, response: ServerResponse, deps: RepositoryDeps): Promise<void> {
  if (!entry.packUrl) throw new ZarnError('该专家暂未上架安装包', 'EXPERT_NOT_FOUND');
  const workDir = await createWorkDir(deps.userRoot(), 'expert');
  try {
    const pack = join(workDir, 'pack.zip');
    await deps.downloader(entry.packUrl, pack, signalOf(response));
    // The check needs the package as downloaded, since taking entries out changes its bytes. It
    // also comes before the headers, so that a mismatch can still be answered with an error.
    if ((await checkPack(pack, entry)) === 'mismatch') {
      throw new ZarnError('专家安装包签名校验失败：安装包内容与云端签名不符，已取消安装', 'INVALID_PACKAGE');
    }
    const signed = await withoutIgnoredEntries(pack);
    response.writeHead(200, {
      'content-type': 'application/zip',
      'content-length': signed?.length ?? (await stat(pack)).size,
    });
    if (signed) response.end(signed);
    else await pipeline(createReadStream(pack), response);
  } finally {
    // The stream has been awaited by now and a rebuilt package is in memory, so nothing still
    // reads from the folder.
    rmInBackground(workDir, deps.log, '[expert-repo]');
  }
}

/** The agent unpacks whatever it gets, so entries that no signature covers are taken out. Undefined if there are none. */
async function withoutIgnoredEntries(pack: string): Promise<Uint8Array | undefined> {
  let hasIgnored = false;
  const ignore = (name: string) => {
    hasIgnored ||= shouldIgnoreZipEntry(name);
    return shouldIgnoreZipEntry(name);
  };
  const files: [string, Buffer][] = [];
  // All names have been through `ignore` before the first file is visited.
  await readZip(
    pack,
    async ({ name, open }) => {
      // The contents are loaded just when something has to be taken out, so an untouched package
      // is streamed from disk instead.
      if (hasIgnored) files.push([name, await buffer(await open())]);
    },
    { ignore },
  );
  if (!hasIgnored) return undefined;
  const { zipSync } = await import('fflate');
  // Level 0 stores the files without compressing them, which saves time at the cost of a larger
  // reply.
  return zipSync(Object.fromEntries(files), { level: 0 });
}
