/*
 * Looks up the nickname of the account that a request's ticket belongs to, and answers other paths
 * below its base path with 404.
 */
import { authenticate } from './authenticate.ts';
import { type CloudModule, requestUrl, sendJson } from './http.ts';
import { defineService, type ServiceDeps } from './service.ts';

const SKILL_API_PATH = '/skill-api';

/** The cloud API for skills. Only implements the account lookup. */
export const skillApiService = defineService({
  addresses: ({ https }) => ({ skillApi: https + SKILL_API_PATH }),
  create: createSkillApi,
});

function createSkillApi({ tickets }: ServiceDeps): CloudModule {
  return {
    handle(request, response) {
      const { pathname } = requestUrl(request);
      // The slash keeps a path such as "/skill-api-2" from matching.
      if (!pathname.startsWith(`${SKILL_API_PATH}/`)) return false;
      // Checked before the path, so without a valid ticket even an unknown path gets 401.
      const holder = authenticate(request, tickets);
      if (!holder) sendJson(response, 401, { code: 'INVALID_CREDENTIAL' });
      else if (pathname === `${SKILL_API_PATH}/account`) sendJson(response, 200, { nickname: holder.nickname });
      else sendJson(response, 404, { code: 'NOT_FOUND' });
      return true;
    },
  };
}
