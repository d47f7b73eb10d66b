/*
 * Checks how the printed output of the Feishu tool is mapped to failure codes, and which line may
 * supply the sign-in address. The table feeds exit code, stdout and stderr to the functions
 * without running the tool.
 */
import { expect, test } from 'vitest';
import { extractLarkDeviceAuthUrl, feishuCliFailure, feishuNeedsSetup } from './lark-output.ts';

const NOT_CONFIGURED = '{"error":{"type":"config","subtype":"not_configured","message":"not configured"}}';

// The order of precedence shows in the first row: code 21001 wins over "keychain failed". In the
// last row "user" and "cancel" stand on separate lines, so they don't match together.
test.each([
  [1, '[1/2] working\n{"error":{"code":21001}}', 'keychain failed', 'AUTH_POLICY_DENIED'],
  [1, '', 'CryptUnprotectData: 13', 'CREDENTIAL_STORE_FAILED'],
  [0, '{"event":"authorization_failed","error":"expired_token"}', '', 'AUTH_EXPIRED'],
  [null, '', '用户已取消', 'AUTH_CANCELLED'],
  [1, '', NOT_CONFIGURED, 'APP_CONFIGURATION_REQUIRED'],
  [0, '{"tokenStatus":"error"}', '', 'AUTH_INCOMPLETE'],
  [0, '{"note":"}"}', 'user denied nothing', undefined],
  [1, '{"error":{"type":"policy"}} {"cut":', 'user\ncancel', undefined],
])('exit code %s with %j and %j is %s', (code, stdout, stderr, failure) => {
  expect(feishuCliFailure({ code, stdout, stderr })).toBe(failure);
  expect(feishuNeedsSetup({ code, stdout, stderr })).toBe(stderr === NOT_CONFIGURED);
});

test('only the device authorization event gives the address', () => {
  // This line contains the event's name and passes a plain text search, but its `event` is "hint".
  const other = '{"event":"hint","about":"device_authorization","verification_uri":"https://a.example"}';
  const event = '{"event":"device_authorization","verification_uri":"https://b.example"}';
  expect(extractLarkDeviceAuthUrl(`${other}\r\n${event}\r\n`)).toBe('https://b.example');
});
