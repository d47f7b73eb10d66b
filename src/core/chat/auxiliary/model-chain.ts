/*
 * Answers one request by trying models in order. The preferred model goes first, unless it is the
 * configured one or is paused, and the configured model then gets up to two attempts. Only
 * upstream and network errors lead to another attempt; others, such as a cancellation, reach the
 * caller at once. An upstream failure of the preferred model starts a pause, which is kept in the
 * instance and so affects later requests too.
 */
import type { Log } from '#core/base';
import { delay } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import { AuxError, isAuxError } from './errors.ts';
import { type AuxModelConfig, type AuxRequest, auxChatOnce } from './transport.ts';

export const AUX_PREFERRED_MODEL = 'tamsel-swift';
export const PREFERRED_MODEL_RETRY_TTL_MS = 10 * 60_000;
const AUTO_RETRY_DELAY_MS = 300;

export interface ModelChainDeps {
  logger: Pick<Log, 'info' | 'warn'>;
  /** Read on every call, because the user may change the model. */
  configProvider(): AuxModelConfig | undefined;
  callModel?: typeof auxChatOnce;
  now?: () => number;
}

/**
 * A cancelled call, missing configuration or unusable output would not be helped by another model,
 * so those kinds are not eligible.
 */
function isModelChainFallbackEligible(error: unknown): boolean {
  return isAuxError(error, 'upstream') || isAuxError(error, 'network');
}

/** Tries the fast built-in model once, then the user's configured model twice. */
export class ModelChain {
  readonly #deps: Required<ModelChainDeps>;
  /**
   * Zero means that no failure is on record. Otherwise it is the time, in milliseconds, from which
   * the preferred model may be tried again.
   */
  #preferredRetryAfter = 0;

  constructor({ callModel = auxChatOnce, now = Date.now, ...deps }: ModelChainDeps) {
    this.#deps = { ...deps, callModel, now };
  }

  /** `tag` begins every log line. */
  async callModelWithFallback(request: AuxRequest, tag: string): Promise<string> {
    const { logger, configProvider, callModel, now } = this.#deps;
    const config = configProvider();
    // Checked before the preferred model as well, because that one is called with the same proxy
    // key.
    if (!config?.proxyKey || !config.model) {
      throw new AuxError('not-configured', '模型代理未配置（proxyKey/modelName 缺失）');
    }
    const triesPreferred = config.model !== AUX_PREFERRED_MODEL && now() >= this.#preferredRetryAfter;
    const preferredAnswer = triesPreferred ? await this.#tryPreferred(config, request, tag) : undefined;
    if (preferredAnswer !== undefined) return preferredAnswer;

    const attempt = async (successLine: string | undefined) => {
      // Needed above all for the retry: the delay before it doesn't listen to the signal, so a
      // cancellation during the wait is noticed here.
      if (request.signal.aborted) throw new AuxError('aborted', '调用已取消');
      const answer = await callModel(config, request);
      if (successLine) logger.info(`${tag} ${successLine}: model=${config.model}`);
      return answer;
    };
    try {
      // The success line is logged only after a fallback, so an ordinary call that starts with the
      // configured model adds none.
      return await attempt(triesPreferred ? '降级模型调用成功' : undefined);
    } catch (error) {
      if (!isModelChainFallbackEligible(error)) throw error;
      logger.warn(`${tag} Auto-Model 失败，重试 1 次: model=${config.model}（${errorMessage(error)}）`);
    }
    await delay(AUTO_RETRY_DELAY_MS);
    // A second failure ends the request. A thrown value that is no `Error` is wrapped, so callers
    // can rely on a message.
    return attempt('Auto-Model 重试成功').catch((error: unknown) => {
      throw error instanceof Error ? error : new AuxError('upstream', '模型调用失败');
    });
  }

  /** Resolves to undefined if the configured model should take over. */
  async #tryPreferred(config: AuxModelConfig, request: AuxRequest, tag: string): Promise<string | undefined> {
    const { logger, callModel, now } = this.#deps;
    // A value other than zero at this point means that a pause has run out and this call tests
    // whether the model is back.
    const isProbe = this.#preferredRetryAfter !== 0;
    try {
      const answer = await callModel({ ...config, model: AUX_PREFERRED_MODEL }, request);
      if (isProbe) {
        this.#preferredRetryAfter = 0;
        logger.info(`${tag} 首选模型已恢复，重新启用: model=${AUX_PREFERRED_MODEL}`);
      }
      return answer;
    } catch (error) {
      if (!isModelChainFallbackEligible(error)) throw error;
      // A network failure starts no pause, so the next request tries the preferred model again.
      // After an upstream failure at time 1, it is skipped until 600001.
      const pauses = isAuxError(error, 'upstream');
      if (pauses) this.#preferredRetryAfter = now() + PREFERRED_MODEL_RETRY_TTL_MS;
      const pause = pauses ? `；${PREFERRED_MODEL_RETRY_TTL_MS / 60_000} 分钟内跳过首选，之后重新试探` : '';
      const models = `preferred=${AUX_PREFERRED_MODEL} auto=${config.model}`;
      logger.warn(`${tag} 首选模型失败，直接降级 Auto-Model: ${models}（${errorMessage(error)}${pause}）`);
      return undefined;
    }
  }
}
