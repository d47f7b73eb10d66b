/*
 * Answers the query for bound devices with one fixed list, whatever the account. A request has to
 * pass the path, the credential and the parameter check in this order, and the first that fails
 * decides the reply.
 */
import { DEVICE_STATUS_QUERY_PATH } from '#shared/themes/protocol';
import { authenticate } from '../authenticate.ts';
import { readJson, requestUrl, sendJson } from '../http.ts';
import { defineService, type ServiceDeps } from '../service.ts';

/**
 * The theme gateway looks up its deployment targets here too and refuses those with `isForbidden`.
 */
export const BOUND_DEVICES = [
  { mobileDeviceId: 'odid-old', mobileDeviceName: '旧手机', mobileDeviceType: 'phone', isForbidden: true },
  { mobileDeviceId: 'odid-phone', mobileDeviceName: '我的手机', mobileDeviceType: 'phone', isForbidden: false },
  { mobileDeviceId: 'odid-tablet', mobileDeviceName: '我的平板', mobileDeviceType: 'tablet', isForbidden: false },
];

/** Lists the phones and tablets that are bound to the account. */
export const deviceStatusService = defineService({
  addresses: ({ https }) => ({ deviceStatus: https }),
  create: ({ tickets }: ServiceDeps) => ({
    async handle(request, response) {
      if (requestUrl(request).pathname !== DEVICE_STATUS_QUERY_PATH) return false;
      const { pcDeviceId } = await readJson(request);
      if (!authenticate(request, tickets)) {
        sendJson(response, 401, { errorCode: '401', errorMessage: 'invalid credential' });
      } else if (pcDeviceId !== request.headers['x-device-id'] || !request.headers['x-quov-trace-id']) {
        sendJson(response, 200, { errorCode: '1001', errorMessage: 'invalid parameter' });
      } else {
        sendJson(response, 200, { errorCode: '0', errorMessage: 'success', mobileDeviceList: BOUND_DEVICES });
      }
      return true;
    },
  }),
});
