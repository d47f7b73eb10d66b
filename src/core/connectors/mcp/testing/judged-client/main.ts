// The program that the conformance suite runs. The server's address is its last argument.
import { ConnectorMcpDriver } from '../../driver.ts';
import { localOptions } from '../local-servers.ts';

const registered = JSON.parse(process.env.MCP_CONFORMANCE_CONTEXT ?? '{}') as Partial<Record<string, string>>;
const driver = new ConnectorMcpDriver({
  ...localOptions(process.argv.at(-1)!, {
    clientId: registered.client_id,
    clientSecretRef: registered.client_secret && 'client_secret',
  }),
  resolveSecret: async (name) => registered[name],
});
await driver.connect({ interactive: true });
const [tool] = await driver.listTools();
if (tool) await driver.callTool(tool.name, { a: 2, b: 3 });
await driver.disconnect();
