/*
 * Publishes packs under versioned addresses and serves them, with faults on request. Publishing
 * stores the files and returns a signature over them, and a later request finds them by path and
 * builds the archive. Both steps apply the fault that is set at that moment, so it should stay the
 * same between listing and download if the signature is to match.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { requestUrl, sendJson } from '../http.ts';
import type { GalleryControl } from './control.ts';
import { buildPack, type PackFiles, publishedFiles, signPack } from './packs.ts';

const PACKS_PATH = '/packs/';
const REDIRECTS = 3;

export interface PublishedPack {
  url: string;
  signed: { signature: string; pubKey: string };
}

/** Serves the packs that the gallery has listed. A pack's address changes with its version. */
export class PackHost {
  readonly #control: () => GalleryControl;
  readonly #packs = new Map<string, { id: string; files: PackFiles }>();
  readonly #signatures = new Map<string, PublishedPack['signed']>();

  constructor(control: () => GalleryControl) {
    this.#control = control;
  }

  publish(origin: string, id: string, filesOf: (version: number) => PackFiles): PublishedPack {
    const version = this.#control().versions[id] ?? 1;
    const fault = this.#control().packFaults[id];
    const path = `${PACKS_PATH}${id}-${version}.zip`;
    const files = filesOf(version);
    this.#packs.set(path, { id, files });
    // The fault is part of the key because some faults change the signed files. Signing is salted
    // and would differ each time, so reuse keeps the signature stable. The files for one version
    // must therefore not change.
    const key = `${path} ${fault}`;
    const signed = this.#signatures.get(key) ?? signPack(publishedFiles(files, fault));
    this.#signatures.set(key, signed);
    // The query stands for a download grant, which must stay out of logs and markers.
    return { url: `${origin}${path}?grant=secret-grant`, signed };
  }

  handle(request: IncomingMessage, response: ServerResponse): boolean {
    const { pathname, searchParams } = requestUrl(request);
    if (!pathname.startsWith(PACKS_PATH)) return false;
    const pack = this.#packs.get(pathname);
    const fault = pack && this.#control().packFaults[pack.id];
    // A missing parameter counts as 0.
    const hop = Number(searchParams.get('hop'));
    if (!pack || fault === 'missing') {
      sendJson(response, 404, { code: 'NOT_FOUND' });
    } else if ((fault === 'redirects' && hop < REDIRECTS) || (fault === 'to-http' && hop === 0)) {
      const site = fault === 'to-http' ? `http://${request.headers.host}` : '';
      response.writeHead(302, { Location: `${site}${pathname}?hop=${hop + 1}` }).end();
    } else {
      // The same step runs before signing, so its additions are covered by the signature, while
      // the file added for "changed" is not.
      const files = publishedFiles(pack.files, fault);
      const zip = buildPack(fault === 'changed' ? { ...files, 'added.txt': 'not signed' } : files);
      response.writeHead(200, { 'Content-Type': 'application/zip', 'Content-Length': zip.length });
      // The full length was announced, so closing after half of the bytes shows up as a broken
      // transfer.
      if (fault === 'cut') response.write(zip.subarray(0, zip.length / 2), () => response.destroy());
      else response.end(zip);
    }
    return true;
  }
}
