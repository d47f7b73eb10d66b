import type { SecretStore } from '../contract.ts';

/** A store on a map, whose keys are "SERVICE/ACCOUNT". */
export function memoryStore(stored: Map<string, string>): SecretStore {
  return {
    get: async (service, account) => stored.get(`${service}/${account}`) ?? null,
    set: async (service, account, secret) => void stored.set(`${service}/${account}`, secret),
    remove: async (service, account) => void stored.delete(`${service}/${account}`),
  };
}
