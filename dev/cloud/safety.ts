import { type CloudModule, readJson, requestUrl, sendJson } from './http.ts';
import { defineService, type ServiceDeps } from './service.ts';

export const SAFETY_PATH = '/safety/v1/moderate';

/** Any question, answer, file name or tool argument containing this word is rejected. */
export const REJECTED_WORD = '违禁内容';

/** Rejected as a tool argument, but allowed in ordinary text. */
export const REJECTED_COMMAND = 'wipe-disk';

/** A file whose name contains this is rejected on delivery, but the agent may write it. */
export const REJECTED_FILE = '盗版书单';

const REMINDERS: Record<string, string> = {
  question: '这个问题我不能回答，我们换个话题吧',
  answer: '这段回答不适合展示，我们换个话题吧',
  toolInput: '命令会破坏数据',
};

/**
 * The content-safety service: one endpoint for text, files and tool calls. The alternate dialect says nothing about
 * accepted texts, sends its code as a number and puts a picture's or a video's verdict in a list.
 */
export const safetyService = defineService({
  addresses: ({ https }) => ({ contentSafety: https + SAFETY_PATH }),
  create: createSafetyService,
});

function createSafetyService({ tickets, control }: ServiceDeps): CloudModule {
  return {
    async handle(request, response) {
      if (requestUrl(request).pathname !== SAFETY_PATH) return false;
      if (!tickets.check(String(request.headers.businesscredential), 'credential')) {
        sendJson(response, 401, { retCode: '401', retMsg: 'The credential is not valid' });
        return true;
      }
      // `extra` identifies the caller and isn't moderated.
      const { extra: _, ...content } = await readJson(request);
      const text = JSON.stringify(content);
      const isRejected =
        text.includes(REJECTED_WORD) ||
        (content.textSource === 'toolInput' && text.includes(REJECTED_COMMAND)) ||
        String(content.fileName).includes(REJECTED_FILE);
      const remind = REMINDERS[String(content.textSource)];
      const securityResult = isRejected ? 'REJECT' : 'ACCEPT';
      if (control.dialect === 'alternate') {
        const isText = content.textSource === 'question' || content.textSource === 'answer';
        const isMedia = 'imageURLs' in content || 'videoPath' in content;
        const data = isMedia ? { resultCode: 0, result: [{}, { securityResult }] } : { securityResult, remind };
        sendJson(response, 200, isText && !isRejected ? '' : { retCode: 0, data });
        return true;
      }
      sendJson(response, 200, {
        retCode: '0',
        retMsg: 'success',
        data: {
          securityResult,
          ...(isRejected && remind && { remind }),
          moderationRoute: 'word-list',
          labels: isRejected ? ['word'] : [],
        },
      });
      return true;
    },
  };
}
