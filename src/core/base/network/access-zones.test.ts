/*
 * Checks that a service address changes zone with its user info, path, query and fragment intact,
 * and that foreign, relative and empty addresses come back exactly as given, blanks included.
 */
import { expect, test } from 'vitest';
import { applyAccessZoneToUrl } from './access-zones.ts';

const PROD = 'gateway.pelvodevu.example';

// Moving to prod drops the port, while green and blue keep it.
test.each([
  [`https://${PROD}:8443/a?b=//c#d`, 'green', 'http://192.0.2.11:8443/a?b=//c#d'],
  [`WSS://${PROD.toUpperCase()}`, 'green', 'ws://192.0.2.11'],
  ['http://192.0.2.11:8080/a', 'prod', `https://${PROD}/a`],
  [` https://u:p@x@${PROD}:1/a `, 'blue', 'https://u:p@x@gateway.blue.pelvodevu.example:1/a'],
  ['https://account.pelvodevu.example/', 'green', 'https://192.0.2.10/'],
  ['ftp://192.0.2.13/f', 'blue', 'ftp://download.pelvodevu.example/f'],
  [`/relative/${PROD}`, 'green', `/relative/${PROD}`],
  [' https://elsewhere.example/ ', 'green', ' https://elsewhere.example/ '],
  ['', 'green', ''],
] as const)('%s in the zone %s is %s', (url, zone, moved) => {
  expect(applyAccessZoneToUrl(url, zone)).toBe(moved);
});
