import { readFileSync } from 'node:fs';
import { debugSetting } from '#core/base';
import type { DevConnectorSetup } from '#shared/connectors/catalog';

/** The stand-ins of the development cloud, if this is a development build that was given any. */
export function readDevSetup(): DevConnectorSetup | undefined {
  const file = debugSetting('CONNECTOR_ROWS');
  return file ? (JSON.parse(readFileSync(file, 'utf8')) as DevConnectorSetup) : undefined;
}
