import type { Fields } from '#shared/lib/fields';

/** What a turn needs to know of the model catalogue. */
export interface OfferedModels {
  models: { value: string; gray?: true; input?: string[] }[];
  defaultModel: string;
}

/** Without parameters the agent takes the model of its own settings. */
export function resolveModelParams(requested: string | undefined, { models, defaultModel }: OfferedModels): Fields {
  const name = requested && requested !== 'auto' ? requested : defaultModel.trim();
  if (!name || name === 'auto') return {};
  const model = models.find((entry) => entry.value === name);
  if (model?.gray) return {};
  return { model_name: name, ...(model?.input && { model_input: model.input }) };
}
