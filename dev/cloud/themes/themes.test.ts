/*
 * Runs the theme gateway and the device list over HTTP against one shared cloud. The tests sign
 * their tokens with the key in the cloud's folder and send them through post(), in the header that
 * each service expects. Forged tokens show what is refused, and the IDs returned by one request
 * feed the next.
 */
import { expect, test } from 'vitest';
import {
  THEME_PATHS,
  THEME_TOKEN_HEADER,
  THEME_TOKEN_INVALID,
  ZEDUV_AVUDUD_API_PATH,
  DEVICE_STATUS_QUERY_PATH,
} from '#shared/themes/protocol';
import { ACCOUNTS } from '../accounts.ts';
import { sharedCloud } from '../testing/shared-cloud.ts';
import { openTicketIssuer } from '../tickets.ts';

const cloud = sharedCloud();
const [{ sub, uid }] = ACCOUNTS;
/**
 * Opens the issuer on each call, because cloud() has no value until the cloud has started.
 */
const issue = async (kind: 'access' | 'credential') =>
  (await openTicketIssuer(cloud().dir)).issue({ kind, sub, scope: '' }, 60);

/**
 * The default trace ID passes the gateway's check for 32 hex digits, and the given headers can
 * override it. No content type is set here, since fetch has to add the one for a form with its
 * boundary.
 */
async function post(path: string, body: FormData | object, headers: Record<string, string>) {
  const response = await fetch(new URL(path, cloud().sites), {
    method: 'POST',
    body: body instanceof FormData ? body : JSON.stringify(body),
    headers: { 'x-quov-trace-id': 'a'.repeat(32), ...headers },
  });
  return (await response.json()) as Record<string, unknown>;
}

test('an uploaded theme is deployed to a device that is not forbidden', async () => {
  const token = await issue('access');
  const gateway = (path: string, body: object, given = token) =>
    post(ZEDUV_AVUDUD_API_PATH + path, body, { [THEME_TOKEN_HEADER]: given });
  const form = new FormData();
  form.set('req', '{"themeName":"秋"}');
  form.set('file', new File(['theme'], '主题.zip'));
  // The refused upload must leave no trace: the next check expects exactly one upload. Its size of
  // 5 is the length of "theme".
  expect(await gateway(THEME_PATHS.upload, form, 'forged')).toEqual({ returnCode: THEME_TOKEN_INVALID });
  const { themeId } = await gateway(THEME_PATHS.upload, form);
  expect(cloud().control.themes.uploads).toMatchObject([{ req: { themeName: '秋' }, fileName: '主题.zip', size: 5 }]);
  // This phone is bound but forbidden, so it is refused although the theme exists.
  expect(await gateway(THEME_PATHS.deploy, { themeId, odid: 'odid-old' })).toHaveProperty('errorMessage');
  const { taskId } = await gateway(THEME_PATHS.deploy, { themeId, odid: 'odid-phone' });
  expect(await gateway(THEME_PATHS.status, { taskId })).toMatchObject({ status: 'applied' });
});

test('devices are listed only with a credential', async () => {
  const query = (businessCredential: string) =>
    post(DEVICE_STATUS_QUERY_PATH, { pcDeviceId: 'pc' }, { businessCredential, 'x-uid': uid, 'x-device-id': 'pc' });
  expect(await query('forged')).not.toHaveProperty('mobileDeviceList');
  // The list has all three devices, as the forbidden phone is listed too.
  expect((await query(await issue('credential'))).mobileDeviceList).toHaveLength(3);
});
