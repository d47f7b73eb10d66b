import { join } from 'node:path';
import { type Log, StateFile, type UserArea, type UserScope, formatError } from '#core/base';
import { isFields } from '#shared/lib/fields';
import {
  DEFAULT_MODEL_NAME,
  MAX_MODEL_NAME_LENGTH,
  type ModelCatalogEntry,
  distinctEntries,
  parseCatalogEntry,
  validateModelValue,
} from './catalog-entry.ts';
import type { ModelProxySettings } from './settings.ts';

export interface ModelCatalog {
  /** In display order. */
  models: ModelCatalogEntry[];
  /** The `value` of one of the models. */
  defaultModel: string;
}

const BUILTIN_CATALOG = catalogOf(DEFAULT_MODEL_NAME);

function catalogOf(model: string): ModelCatalog {
  return { models: [{ name: model, value: model }], defaultModel: model };
}

function parseCatalog(value: unknown): ModelCatalog | undefined {
  if (!isFields(value)) return undefined;
  const { models: raw, defaultModel } = value;
  const models = distinctEntries((Array.isArray(raw) ? raw : []).map(parseCatalogEntry));
  if (!models[0]) return BUILTIN_CATALOG;
  const known = models.find((entry) => entry.value === defaultModel);
  return { models, defaultModel: (known ?? models[0]).value };
}

const FORMAT = { initial: () => BUILTIN_CATALOG, parse: parseCatalog };

export interface ModelCatalogsDeps {
  /** The model proxy's model name is kept in sync with the catalogue's default. */
  settings: Pick<ModelProxySettings, 'getCustomModel' | 'setModelName'>;
  log: Log;
}

/** The models available to the signed-in user, stored in their "models.json". */
export class ModelCatalogs implements UserArea {
  readonly #deps: ModelCatalogsDeps;
  #file: StateFile<ModelCatalog> | undefined;

  constructor(deps: ModelCatalogsDeps) {
    this.#deps = deps;
  }

  async enter(user: UserScope): Promise<void> {
    const path = join(user.root, 'models.json');
    this.#file = new StateFile(path, FORMAT, {
      log: this.#deps.log,
      readFailure: `读取 models 配置失败（${path}）`,
      writeFailure: `写入 models 配置失败（${path}）`,
      onRecovered: () => void this.reconcileModelProxyToCatalog(),
    });
    await this.#file.open();
    await this.reconcileModelProxyToCatalog();
  }

  async leave(): Promise<void> {
    const file = this.#file;
    this.#file = undefined;
    await file?.close();
  }

  getModelCatalog(): ModelCatalog {
    return this.#usableCatalog(this.#file?.state ?? BUILTIN_CATALOG);
  }

  /** Accepts values or names. Known models keep their details. The default falls back to the first model. */
  setModelCatalog(models: string[], defaultModel?: string): Promise<ModelCatalog> {
    return this.#change((current) => {
      const find = (text: string, entries: ModelCatalogEntry[]) =>
        entries.find((entry) => entry.value === text) ?? entries.find((entry) => entry.name === text);
      const named = models.map((text) => text.trim()).filter(Boolean);
      const entries = distinctEntries(
        named.map((text) => {
          const known = find(text, current.models);
          if (!known) validateModelValue(text);
          return known ?? { name: text, value: text };
        }),
      );
      const chosen = defaultModel ? find(defaultModel.trim(), entries) : undefined;
      return { models: entries, defaultModel: (chosen ?? entries[0])?.value ?? '' };
    });
  }

  /** Adds the model if the catalogue lacks it. "auto" is a choice of the user, not a model. */
  async setDefaultModel(model: string): Promise<void> {
    const value = model.trim();
    if (!value || value === 'auto') return;
    await this.#change(({ models }) => {
      if (models.some((entry) => entry.value === value)) return { models, defaultModel: value };
      validateModelValue(value);
      return { models: [...models, { name: value, value }], defaultModel: value };
    });
  }

  /** Replaces the catalogue with the models that the cloud offers the account. */
  applyRemoteModelCatalog(offered: unknown[]): Promise<ModelCatalog> {
    return this.#change((current) => {
      const models = distinctEntries(offered.map(parseCatalogEntry).filter((entry) => entry && this.#isUsable(entry)));
      if (!models[0]) throw new Error('远端模型目录为空（无有效条目）');
      const selectable = models.filter((entry) => !entry.gray);
      const chosen =
        selectable.find((entry) => entry.value === current.defaultModel) ??
        selectable.find((entry) => entry.value === DEFAULT_MODEL_NAME) ??
        selectable[0] ??
        models[0];
      return { models, defaultModel: chosen.value };
    });
  }

  /** A custom service has no automatic model. If the user's list is missing, only the model in use is known. */
  #usableCatalog(listed: ModelCatalog): ModelCatalog {
    const stored = listed.models.length > 0 ? listed : BUILTIN_CATALOG;
    const usable = this.#deps.settings.getCustomModel() ?? DEFAULT_MODEL_NAME;
    const lacksUsable = stored.defaultModel === DEFAULT_MODEL_NAME && usable !== DEFAULT_MODEL_NAME;
    return lacksUsable ? catalogOf(usable) : stored;
  }

  #isUsable(entry: ModelCatalogEntry): boolean {
    try {
      validateModelValue(entry.value);
    } catch {
      this.#deps.log.warn(`远端模型条目被跳过（value 不合法）: ${entry.value.slice(0, 30)}`);
      return false;
    }
    return entry.name.length <= MAX_MODEL_NAME_LENGTH;
  }

  async #change(next: (current: ModelCatalog) => ModelCatalog): Promise<ModelCatalog> {
    const { settings, log } = this.#deps;
    const file = this.#file;
    if (!file) throw new Error('用户已退出，模型目录未保存');
    const catalog = await file.change((stored) => next(this.#usableCatalog(stored)));
    const { models, defaultModel } = catalog;
    const withInput = models.filter((entry) => entry.input).length;
    const chosen = defaultModel || '(无)';
    log.info(
      `[model-catalog] 模型目录已保存（${models.length} 个，input ${withInput} 个，默认 ${chosen}）: ${file.path}`,
    );
    if (this.#file === file && defaultModel) await settings.setModelName(defaultModel);
    return catalog;
  }

  /** The two are stored separately, so a model may be missing in one of them. */
  async reconcileModelProxyToCatalog(): Promise<void> {
    const { settings, log } = this.#deps;
    const { defaultModel } = this.getModelCatalog();
    try {
      const changed = await settings.setModelName(defaultModel);
      if (changed) log.info(`[multi-user] 模型代理 modelName 已对齐当前用户默认模型: ${defaultModel}`);
    } catch (error) {
      log.warn(`[multi-user] 模型代理 modelName 对齐失败: ${formatError(error)}`);
    }
  }
}
