/*
 * Takes in feedback in two stages and answers queries about it. A submission records the announced
 * files and returns a signed upload address for each, and the later uploads are checked against
 * the announced checksum and length. Everything is kept in the shared control object, so that its
 * holder sees submissions, arrivals and votes as they happen. Uploads are authorised by their
 * signature, all other operations by the caller's credentials.
 */
import { createHash } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { authenticate } from './authenticate.ts';
import { type CloudModule, readJson, requestUrl, sendJson } from './http.ts';
import { defineService, type ServiceDeps } from './service.ts';

/** Files are uploaded under the feedback ID: "log" for the log archive, then "0", "1", … for images. */
export const FEEDBACK_PATHS = { base: '/feedback/v1', files: '/feedback/files/' };

interface AnnouncedFile {
  fileSha256: string;
  length: number;
  /** Whether the upload completed and matched its checksum. */
  arrived: boolean;
}

export interface ReceivedFeedback {
  uid: string;
  feedbackId: string;
  feedback: Record<string, unknown>;
  files: Record<string, AnnouncedFile>;
  /** Whether the user has seen the reply. */
  isRead: boolean;
}

export interface FeedbackControl {
  feedback: ReceivedFeedback[];
  /** The bodies of the votes on answers. */
  votes: Record<string, unknown>[];
}

/** Accepts feedback with attachments, and votes on answers. */
export const feedbackService = defineService({
  control: (): FeedbackControl => ({ feedback: [], votes: [] }),
  addresses: ({ https }) => ({ feedback: https + FEEDBACK_PATHS.base }),
  create: createFeedbackService,
});

function createFeedbackService({ tickets, control }: ServiceDeps<FeedbackControl>): CloudModule {
  // A counter rather than the list's length, so that a deletion never leads to a reused id.
  let lastNumber = 0;

  const submit = (uid: string, feedback: Record<string, unknown>, origin: string) => {
    const feedbackId = `FB${(lastNumber += 1)}`;
    const { fileSha256, logsLength, attachmentRequireList = [] } = feedback;
    const files: ReceivedFeedback['files'] = {};
    // A missing length becomes NaN, which equals nothing, so such a file can never count as
    // arrived.
    if (fileSha256) files.log = { fileSha256: String(fileSha256), length: Number(logsLength), arrived: false };
    for (const [index, required] of (attachmentRequireList as Record<string, unknown>[]).entries()) {
      const { fileSha256: digest, fileLength } = required;
      files[index] = { fileSha256: String(digest), length: Number(fileLength), arrived: false };
    }
    control.feedback.push({ uid, feedbackId, feedback, files, isRead: false });

    // The signature covers the feedback id and the file name, so an address is good for one file
    // only. The receiving side signs the same two fields again and compares.
    const targetOf = (name: string) => ({
      uploadUrl: `${origin}${FEEDBACK_PATHS.files}${feedbackId}/${name}?signature=${tickets.sign({ feedbackId, name })}`,
      uploadHeaders: [{ name: 'x-file-digest', value: files[name]!.fileSha256 }],
    });
    // The log's target is spread into the top level of the reply, while the images go into a list.
    // Their keys are "0", "1" and so on, which JavaScript lists in ascending order, so the targets
    // keep the order of the request.
    const { log, ...pictures } = files;
    return {
      feedbackId,
      ...(log && targetOf('log')),
      attachmentUploadList: Object.keys(pictures).map(targetOf),
      toast: '感谢你的反馈，我们会尽快查看',
    };
  };

  // Returns the checksum, used as the ETag, or undefined if the upload is refused or doesn't
  // match.
  const receive = async (request: IncomingMessage): Promise<string | undefined> => {
    const { pathname, searchParams } = requestUrl(request);
    // "/feedback/files/FB1/0" gives the id "FB1" and the name "0".
    const [feedbackId, name = ''] = pathname.slice(FEEDBACK_PATHS.files.length).split('/');
    const file = control.feedback.find((entry) => entry.feedbackId === feedbackId)?.files[name];
    const isSigned = searchParams.get('signature') === tickets.sign({ feedbackId, name });
    if (!file || !isSigned || request.method !== 'PUT') return undefined;
    const hash = createHash('sha256');
    let length = 0;
    // The content is only hashed and counted, not kept.
    for await (const chunk of request as AsyncIterable<Buffer>) {
      hash.update(chunk);
      length += chunk.length;
    }
    // The digest is lowercase hex, so the announced checksum must be too.
    const isIntact = hash.digest('hex') === file.fileSha256 && length === file.length;
    // Each accepted attempt sets this anew, so a broken repeat turns an arrived file back into one
    // that hasn't arrived.
    file.arrived = isIntact && request.headers['x-file-digest'] === file.fileSha256;
    return file.arrived ? file.fileSha256 : undefined;
  };

  const runOperation = (operation: string, uid: string, body: Record<string, unknown>, origin: string): object => {
    // Lookups go through the user's own entries, so the id of someone else's feedback is answered
    // as if it didn't exist.
    const own = control.feedback.filter((entry) => entry.uid === uid);
    const asked = own.find(({ feedbackId }) => feedbackId === body.feedbackId);
    // The id and the read state come after the submitted fields, so that they win over fields of
    // the same name.
    const describe = ({ feedbackId, feedback, isRead }: ReceivedFeedback) => ({ ...feedback, feedbackId, isRead });
    switch (operation) {
      case 'initial':
        return done({
          feedbackReplyFlag: '1',
          feedbackTypeConfig: ['PROBLEM', 'SUGGESTION'],
          feedbackCatetoryList: [],
        });
      case 'submit':
        return done(submit(uid, body.feedback as Record<string, unknown>, origin));
      case 'like':
        control.votes.push(body);
        return done({});
      case 'query-list': {
        const { limit, start = 0 } = body.paginationReq as { limit: number; start?: string };
        // The cursor is an offset sent as text. With five entries and a limit of 2, the first page
        // ends at 2 and returns "2", and the page from "4" ends at 6 and returns no cursor.
        const end = Number(start) + limit;
        const next = end < own.length ? String(end) : undefined;
        return done({
          paginationRsp: { total: own.length, next },
          feedbackList: own.slice(Number(start), end).map(describe),
        });
      }
    }
    // The operations below need an existing entry, those above don't.
    if (!asked) return { code: 1001, desc: '反馈不存在' };
    if (operation === 'query-by-id') return done({ feedbackList: describe(asked) });
    if (operation === 'receipt') asked.isRead = true;
    // Removal must act on the shared list, as the user's own list is a filtered copy.
    if (operation === 'delete') control.feedback.splice(control.feedback.indexOf(asked), 1);
    return done({});
  };

  return {
    async handle(request, response) {
      const { pathname } = requestUrl(request);
      // Uploads are handled before any JSON is read, since their body is the raw file and they
      // carry no credentials that are checked here.
      if (pathname.startsWith(FEEDBACK_PATHS.files)) {
        const etag = await receive(request);
        if (etag) response.writeHead(200, { ETag: `"${etag}"` }).end();
        else sendJson(response, 403, { code: 'REFUSED' });
        return true;
      }
      if (!pathname.startsWith(`${FEEDBACK_PATHS.base}/`)) return false;
      const body = await readJson(request);
      const holder = authenticate(request, tickets);
      const operation = pathname.slice(FEEDBACK_PATHS.base.length + 1);
      if (!holder) sendJson(response, 401, { code: 'INVALID_CREDENTIAL' });
      else sendJson(response, 200, runOperation(operation, holder.uid, body, `https://${request.headers.host}`));
      return true;
    },
  };
}

function done(data: object) {
  return { code: 0, data };
}
