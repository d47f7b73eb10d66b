import { setTimeout as sleep } from 'node:timers/promises';
import { type CloudModule, readJson, requestUrl } from './http.ts';
import { type ChatRequest, COMPLETIONS_PATH, isAuthorized, respond, contentText } from './model-api.ts';
import { defineService, type ServiceDeps } from './service.ts';

type AuxiliaryKind = 'title' | 'rename' | 'polish' | 'task-name';

interface AuxiliaryControl {
  /** When false, the title is empty, so a task keeps its first message as its title. */
  autoTitles: boolean;
  auxRequests: { kind: AuxiliaryKind; model: string }[];
  auxDelayMs: number;
  /** The HTTP status with which every auxiliary request fails. */
  auxStatus: 400 | 401 | 429 | 503 | undefined;
}

/**
 * Replies to the app's own small model calls. They run in the background, so they have their own controls: they must
 * not count as a turn's request or use up a failure that a test prepared for one.
 */
export const auxiliaryModelService = defineService({
  control: (): AuxiliaryControl => ({
    autoTitles: false,
    auxRequests: [],
    auxDelayMs: 0,
    auxStatus: undefined,
  }),
  create: createAuxiliaryModel,
});

function createAuxiliaryModel({ control }: ServiceDeps<AuxiliaryControl>): CloudModule {
  return {
    async handle(request, response) {
      if (requestUrl(request).pathname !== COMPLETIONS_PATH || !isAuthorized(request)) return false;
      const body: ChatRequest = await readJson(request);
      const reply = body.tools?.length ? undefined : replyTo(body, control.autoTitles);
      if (!reply) return false;
      control.auxRequests.push({ kind: reply.kind, model: body.model ?? '' });
      await sleep(control.auxDelayMs);
      await respond(response, body, { text: reply.text, status: control.auxStatus });
      return true;
    },
  };
}

function replyTo(
  { messages = [] }: ChatRequest,
  hasTitles: boolean,
): { kind: AuxiliaryKind; text: string } | undefined {
  const texts = messages.map(({ content }) => contentText(content));
  const [instructions = '', request = ''] = [texts[0], texts.at(-1)];
  const tagged = (text: string) => {
    const [, open = '', close = ''] = [...request.matchAll(/放在 (<\S+>) 和 (<\S+>) 标记之间/g)].at(-1) ?? [];
    return open + text + close;
  };

  if (request.startsWith('请为上面的首条消息生成对话标题')) {
    const query = instructions.split('—— 用户首条消息原文 ——')[1] ?? '';
    const topic = Array.from(query.trim().slice(0, 20))
      .slice(0, 10)
      .join('')
      .replace(/[\s\p{P}]+$/u, '');
    return { kind: 'title', text: tagged(hasTitles ? `关于${topic}` : '') };
  }
  if (request.startsWith('对话内容：')) {
    return { kind: 'rename', text: JSON.stringify(['建议标题一', '建议标题二', '建议标题三']) };
  }
  const draft = /当前草稿（待润色）：\n(.*)\n\n请把润色结果/s.exec(request)?.[1];
  if (draft !== undefined) return { kind: 'polish', text: tagged(`请帮我：${draft}`) };
  if (texts.some((text) => /定时任务|任务名/.test(text))) {
    return { kind: 'task-name', text: JSON.stringify(['资料整理', '进展汇总', '要点提醒']) };
  }
  return undefined;
}
