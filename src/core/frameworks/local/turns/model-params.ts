import type { Fields } from '#shared/lib/fields';

/** The part of the model catalog that a turn needs. */
export interface AvailableModels {
  models: { value: string; gray?: true; input?: string[] }[];
  defaultModel: string;
}

/** An empty result makes the agent use its configured model. */
export function resolveModelParams(requested: string | undefined, { models, defaultModel }: AvailableModels): Fields {
  const name = requested && requested !== 'auto' ? requested : defaultModel.trim();
  if (!name || name === 'auto') return {};
  const model = models.find((entry) => entry.value === name);
  if (model?.gray) return {};
  return { model_name: name, ...(model?.input && { model_input: model.input }) };
}
