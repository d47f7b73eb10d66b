// Stands in for the browser inside Wine: sends its arguments and the DevTools pipe to `browser-relay.ts`.
const net = require('node:net');

const relay = net.connect(Number(process.env.BROWSER_RELAY_PORT), '127.0.0.1');
relay.write(`${JSON.stringify(process.argv.slice(2))}\n`);
new net.Socket({ fd: 3, writable: false }).pipe(relay);
relay.pipe(new net.Socket({ fd: 4, readable: false }));
relay.on('error', () => undefined);
relay.on('close', () => process.exit(0));
