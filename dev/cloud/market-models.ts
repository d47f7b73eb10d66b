/*
 * Answers the market's model query with one of two fixed lists. The handler declines other paths,
 * then checks the credential and the request type, and picks the list by the control's dialect at
 * that moment. The alternate list is derived from the standard one at load, so a model added to
 * GROUPS appears in both.
 */
import { authenticate } from './authenticate.ts';
import { type CloudModule, readJson, requestUrl, sendJson } from './http.ts';
import { defineService, type ServiceDeps } from './service.ts';

const MODEL_QUERY_PATH = '/market/v1/models/query';

const GROUPS = [
  {
    modelList: [
      {
        modelName: 'Auto-Model',
        modelValue: 'Auto-Model',
        modelDescription: '按任务自动选择',
        input: ['text', 'image'],
      },
      {
        modelName: 'Tamsel 快速',
        modelValue: 'tamsel-swift',
        modelDescription: '回答更快',
        rateText: '0.5x',
        input: 'text',
      },
    ],
  },
  {
    packageUpgrade: { description: '升级套餐后可用' },
    modelList: [
      {
        modelName: 'Tamsel 深思',
        modelValue: 'tamsel-deep',
        modelDescription: '适合复杂任务',
        rateText: '3x',
        gray: true,
      },
    ],
  },
];

/**
 * Drops the description and turns the rate text into a number under another key: "0.5x" gives 0.5,
 * because parseFloat stops at the x. A model without a rate text gets no price key, since
 * spreading undefined adds nothing.
 */
const ALTERNATE_GROUPS = GROUPS.map(({ modelList, ...group }) => ({
  ...group,
  modelList: modelList.map(({ rateText, modelDescription: _, ...model }) => ({
    ...(rateText && { 价格倍数: Number.parseFloat(rateText) }),
    ...model,
  })),
}));

/** Lists the models available to an account. The alternate dialect names and writes their prices differently. */
export const marketModelService = defineService({
  addresses: ({ https }) => ({ modelQuery: https + MODEL_QUERY_PATH }),
  create: createMarketModels,
});

function createMarketModels({ tickets, control }: ServiceDeps): CloudModule {
  return {
    async handle(request, response) {
      if (requestUrl(request).pathname !== MODEL_QUERY_PATH) return false;
      // readJson gives an empty object for a body that isn't JSON, so type is then undefined and
      // an authenticated caller gets a 400.
      const { type } = await readJson(request);
      if (!authenticate(request, tickets)) sendJson(response, 401, { code: 'INVALID_CREDENTIAL' });
      else if (type !== 'TAMSEL_ZARN_USER_MODEL_QUERY') sendJson(response, 400, { code: 'INVALID_REQUEST' });
      else sendJson(response, 200, { contents: control.dialect === 'alternate' ? ALTERNATE_GROUPS : GROUPS });
      return true;
    },
  };
}
