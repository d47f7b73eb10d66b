export type { AccountCredential } from './access.ts';
export { createModelConfigHandlers, createModelsHandlers } from './handlers.ts';
export { type ModelCatalog, ModelCatalogs } from './catalog.ts';
export { ModelGateways } from './gateways.ts';
export { MemoryModelProxy } from './memory-model-proxy.ts';
export { ModelProxy } from './model-proxy.ts';
export { RemoteModels } from './remote-models.ts';
export { ModelProxySettings } from './settings.ts';
