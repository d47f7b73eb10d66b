/*
 * Downloads a package over HTTP, either from an external address or through the desktop app's
 * pipe, and reduces each failure to one of three error codes. `get` chooses the way and resolves
 * as soon as the response starts; `fetchPackage` reads the body and interprets the status.
 */
import { type IncomingMessage, get as httpGet } from 'node:http';
import { get as httpsGet } from 'node:https';
import { buffer } from 'node:stream/consumers';
import { ZarnError } from '#shared/lib/errors';
import { fieldsOf, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

const TIMEOUT_MS = 100_000;

export interface RepositoryAddress {
  /** The desktop app's own repository. */
  pipe?: string;
  /** An external repository, which takes precedence if it is an HTTP address. */
  url?: string;
  /**
   * Sent only over the pipe. Requests to `url` carry no authorization header.
   */
  token: string;
}

/** Downloads an expert's package. Throws with a code that ends in NOT_FOUND, INVALID_PACKAGE or REPO_UNAVAILABLE. */
export async function fetchPackage(repository: RepositoryAddress, id: string): Promise<Buffer> {
  let response: IncomingMessage;
  let body: Buffer;
  // Covers the body too, so a connection that breaks halfway through the download counts as
  // unavailable, like one that is refused or times out.
  try {
    response = await get(repository, `/experts/${encodeURIComponent(id)}/package`);
    body = await buffer(response);
  } catch {
    throw new ZarnError('专家仓库没有回应', 'EXPERT_REPO_UNAVAILABLE');
  }
  if (response.statusCode === 200) return body;
  // Failures are expected as JSON with `error.message` and `error.code`. Without a message there,
  // the text names the status instead.
  const error = fieldsOf(fieldsOf(parseJson(body.toString())).error);
  const message = textOf(error.message) ?? `专家仓库返回 ${response.statusCode}`;
  if (response.statusCode === 404) throw new ZarnError(message, 'EXPERT_NOT_FOUND');
  // The code matters for statuses other than 200 and 404: a 500 whose code ends in INVALID_PACKAGE
  // blames the package, any other 500 the repository.
  const isInvalid = textOf(error.code)?.endsWith('INVALID_PACKAGE');
  throw new ZarnError(message, isInvalid ? 'EXPERT_INVALID_PACKAGE' : 'EXPERT_REPO_UNAVAILABLE');
}

function get({ pipe, url = '', token }: RepositoryAddress, path: string): Promise<IncomingMessage> {
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const headers = { authorization: `Bearer ${token}` };
  const send = url.startsWith('https:') ? httpsGet : httpGet;
  return new Promise((resolve, reject) => {
    // Without an HTTP address the request goes to the pipe, and `send` is then plain HTTP.
    // Trailing slashes of `url` are cut because `path` begins with one.
    const request = /^https?:/.test(url)
      ? send(url.replace(/\/+$/, '') + path, { signal }, resolve)
      : send({ socketPath: pipe, path, signal, headers }, resolve);
    request.on('error', reject);
  });
}
