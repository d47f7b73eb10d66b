/*
 * Makes the short model calls for conversation titles, rename suggestions, polished drafts and
 * names of scheduled tasks. A public method checks its input and passes a prompt builder to
 * `#call`, which waits for a permit from the gate, builds the messages, asks the model chain and
 * logs the outcome. The parsers then turn the raw answer into a result. Automatic titles fail
 * silently, while the methods a user waits for reject with an error. The gate and the model chain
 * live as long as the service, so limits and pauses hold across its calls.
 */
import { randomBytes } from 'node:crypto';
import type { PolishRequest, PolishTarget } from '#shared/bridge/aux-calls';
import { initialTaskTitle, sanitizeDisplayTitle } from '#shared/chat/titles';
import { restoreVisibleUserText } from '#shared/chat/user-context';
import { errorMessage } from '#shared/lib/errors';
import { CallGate } from './call-gate.ts';
import { AuxError, isAuxError } from './errors.ts';
import { ModelChain, type ModelChainDeps } from './model-chain.ts';
import { extractPolishedText, parseCronNames, parseTitle, parseTitleSuggestions } from './parsers.ts';
import {
  buildCronNameMessages,
  buildPolishMessages,
  buildRenameSuggestMessages,
  buildTitleMessages,
  type ModelMessage,
} from './prompts.ts';
import { type AuxTurn, describeUserPrompt, isTitleQueryTooVague } from './visible-text.ts';

export interface AuxLlmDeps extends ModelChainDeps {
  getConversationTitle(conversationId: string): Promise<string | undefined>;
  renameConversation(conversationId: string, title: string): Promise<void>;
  /**
   * Called after a title has been stored, not for one that was given up or failed.
   */
  onTitleRenamed?(conversationId: string, title: string): void;
  getConversationTurns(conversationId: string): Promise<AuxTurn[]>;
}

/** The token budgets leave room for a model that reasons before it answers. */
const BUDGETS = {
  title: { maxTokens: 512, contentCharLimit: 400 },
  'rename-suggest': { maxTokens: 768, contentCharLimit: 800 },
  polish: { maxTokens: 4096 },
  'cron-name': { maxTokens: 768 },
};
type CallKind = keyof typeof BUDGETS;

const randomHex = () => randomBytes(4).toString('hex');
/**
 * Keeps at most 16 letters, digits and hyphens: `a_b/c-1` becomes `abc-1`. The result can be
 * empty.
 */
const cleanKey = (key: string) => key.replace(/[^A-Za-z0-9-]/g, '').slice(0, 16);

/**
 * `polish` and `cancelPolish` must arrive at the same id, or a cancellation finds nothing. A
 * conversation id wins over a draft key. With neither, a random id keeps unrelated drafts from
 * replacing each other, and no later cancellation can name it.
 */
function polishSessionId({ conversationId, draftKey = '' }: PolishTarget): string {
  return conversationId?.trim() || `aux-draft-${cleanKey(draftKey) || randomHex()}`;
}

/** Small model calls beside the agent: titles, names and polished drafts. */
export class AuxLlmService {
  readonly #deps: AuxLlmDeps;
  readonly #gate = new CallGate();
  readonly #models: ModelChain;

  constructor(deps: AuxLlmDeps) {
    this.#deps = deps;
    this.#models = new ModelChain(deps);
  }

  /** Never rejects. */
  async autoTitle(id: string, query: string, isFirstTurn: boolean, attachmentNames: string[] = []): Promise<void> {
    const { logger } = this.#deps;
    // A later turn gives an empty text here and ends on the next line, before anything is read or
    // logged.
    const visibleQuery = isFirstTurn ? restoreVisibleUserText(query).trim() : '';
    if (!visibleQuery) return;
    // Attachments count whether they were passed by name or are described in the raw query, which
    // is why `query` is used here and not the visible text.
    const hasAttachments = attachmentNames.some((name) => name.trim()) || describeUserPrompt(query).files.length > 0;
    if (isTitleQueryTooVague(visibleQuery)) {
      if (!hasAttachments) return logger.info(`[aux] 信息不足且无附件，保持原标题不生成: session=${id}`);
      logger.info(`[aux] 信息不足且有附件，跳过模型固定标题「附件分析」: session=${id}`);
      return this.#writeBackTitle(id, '附件分析', visibleQuery);
    }
    // The first question after a restart counts as the first turn of an old conversation too.
    if (await this.#isNamed(id, visibleQuery)) return;
    try {
      const answer = await this.#call('title', id, () => buildTitleMessages(visibleQuery, hasAttachments));
      // An undefined answer means that a newer call took over during the wait, so there is nothing
      // to write. An unusable answer makes `parseTitle` throw, which the catch below turns into a
      // warning.
      if (answer !== undefined) await this.#writeBackTitle(id, parseTitle(answer), visibleQuery);
    } catch (error) {
      if (isAuxError(error, 'aborted')) return;
      logger.warn(`[aux] 自动标题生成失败（静默降级）: session=${id} ${errorMessage(error)}`);
    }
  }

  /**
   * Rejects when there are no turns, which includes a history that could not be read, because
   * there would be nothing to name.
   */
  async suggestTitles(conversationId: string): Promise<string[]> {
    const turns = await this.#readTurns(conversationId);
    if (turns.length === 0) throw new AuxError('bad-output', '会话无可用轮次');
    const answer = await this.#call('rename-suggest', conversationId, () => buildRenameSuggestMessages(turns));
    if (answer === undefined) throw new AuxError('aborted', '建议生成已取消');
    return parseTitleSuggestions(answer);
  }

  /**
   * Polishes of one conversation share a key, so a second request replaces the first, which then
   * rejects as aborted.
   */
  async polish(request: PolishRequest): Promise<{ text: string }> {
    const draft = request.draft.trim();
    if (!draft) throw new AuxError('bad-output', '草稿为空');
    // The history is read inside the call, so that a cancellation during a slow read is not missed.
    const answer = await this.#call('polish', polishSessionId(request), async () =>
      buildPolishMessages(await this.#readTurns(request.conversationId?.trim()), draft),
    );
    if (answer === undefined) throw new AuxError('aborted', '润色已取消');
    const text = extractPolishedText(answer);
    // The parser returns an empty string for empty tags. Rejecting here keeps a caller from
    // replacing the draft with nothing.
    if (!text) throw new AuxError('upstream', '润色结果为空');
    return { text };
  }

  /**
   * Does nothing if no polish is waiting or running under that id.
   */
  cancelPolish(target: PolishTarget): void {
    this.#gate.cancel(`polish:${polishSessionId(target)}`, '用户取消');
  }

  /**
   * Calls with the same `sessionKey` replace each other. The random default gives a call without
   * one a key of its own.
   */
  async suggestCronNames(prompt: string, sessionKey = randomHex()): Promise<string[]> {
    const task = prompt.trim();
    if (!task) throw new AuxError('bad-output', '任务内容为空');
    const answer = await this.#call('cron-name', `aux-cron-${cleanKey(sessionKey)}`, () => buildCronNameMessages(task));
    if (answer === undefined) throw new AuxError('aborted', '建议生成已取消');
    return parseCronNames(answer);
  }

  /**
   * Sends the abort without waiting for the calls to end, and leaves the service usable for new
   * ones.
   */
  cancelAll(): void {
    this.#gate.cancelAll();
  }

  /**
   * A failed read counts as an empty history, so a polish goes on without context.
   */
  async #readTurns(conversationId: string | undefined): Promise<AuxTurn[]> {
    return conversationId ? this.#deps.getConversationTurns(conversationId).catch(() => []) : [];
  }

  /** Whether the user or the agent has set the conversation's title. */
  async #isNamed(id: string, visibleQuery: string): Promise<boolean> {
    // A title that can't be read is treated as empty, and so as free to set.
    const current = (await this.#deps.getConversationTitle(id).catch(() => undefined))?.trim() ?? '';
    const fromQuery = [visibleQuery, initialTaskTitle(visibleQuery)].map(sanitizeDisplayTitle);
    // These titles count as unset: an empty one, the conversation's id, the two default names, and
    // what the first question itself yields. Both sides are sanitized, so a difference that
    // sanitizing removes doesn't make a title look chosen.
    if (['', id, '新对话', '新话题', ...fromQuery].includes(sanitizeDisplayTitle(current))) return false;
    this.#deps.logger.info(`[aux] 自动标题放弃写回（标题已被占用）: session=${id} current=${current.slice(0, 20)}`);
    return true;
  }

  async #writeBackTitle(id: string, title: string, visibleQuery: string): Promise<void> {
    // Taken off the object and called without `this`, so the functions passed in must not depend
    // on it.
    const { logger, renameConversation, onTitleRenamed } = this.#deps;
    // Checked again right before writing, because the user may have renamed the conversation while
    // the model was answering.
    if (await this.#isNamed(id, visibleQuery)) return;
    try {
      await renameConversation(id, title);
      onTitleRenamed?.(id, title);
      logger.info(`[aux] 自动标题已写回: session=${id} title=${title}`);
    } catch (error) {
      logger.warn(`[aux] 自动标题写回失败: session=${id} ${errorMessage(error)}`);
    }
  }

  /** Resolves to undefined if the call was cancelled while it waited for its turn. */
  #call(kind: CallKind, key: string, prompt: () => ModelMessage[] | Promise<ModelMessage[]>) {
    const { logger } = this.#deps;
    // The kind is part of the key, so a title call and a polish for the same conversation don't
    // replace each other.
    return this.#gate.runWithReplacement(`${kind}:${key}`, async (signal) => {
      const messages = await prompt();
      const traceId = `aux-${kind}-${randomHex()}`;
      const tag = `[aux] kind=${kind} session=${key} trace=${traceId}`;
      const startedAt = Date.now();
      const elapsed = () => `${Date.now() - startedAt}ms`;
      try {
        // Building the prompt may have taken a while. If the call was cancelled meanwhile, this
        // throws the gate's `aborted` error before a model is asked.
        signal.throwIfAborted();
        const answer = await this.#models.callModelWithFallback({ ...BUDGETS[kind], messages, traceId, signal }, tag);
        logger.info(`${tag} 调用成功（${elapsed()}，输入 ${messages.length} 条消息，输出 ${answer.length} 字）`);
        return answer;
      } catch (error) {
        if (isAuxError(error, 'aborted')) logger.info(`${tag} 已取消（${elapsed()}）`);
        else logger.warn(`${tag} 调用失败（${elapsed()}）: ${errorMessage(error)}`);
        // Passed on after logging, so that the caller can decide whether to stay silent. The gate
        // releases the permit either way.
        throw error;
      }
    });
  }
}
