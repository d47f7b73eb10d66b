// The programs inside the sample packages. They run alone on the provided Node runtime, so they are plain scripts.

export const TEXT_TOOLS_PROGRAM = String.raw`'use strict';
const { readFileSync, writeFileSync } = require('node:fs');
const [command, argument] = process.argv.slice(2);
const print = (value) => console.log(JSON.stringify(value));
const count = (text) => ({ characters: [...text.replace(/\s/g, '')].length, lines: text.split('\n').length });

if (command === 'count' && argument) {
  print(count(argument));
} else if (command === 'count-file' && argument) {
  print(count(readFileSync(argument, 'utf8')));
} else if (command === 'version') {
  print({ version: require('./connector.json').version });
} else if (command === 'hang' || command === 'flood') {
  const child = require('node:child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
  if (argument) writeFileSync(argument, JSON.stringify([process.pid, child.pid]));
  const flood = () => process.stdout.write('x'.repeat(65536), flood);
  if (command === 'flood') flood();
} else {
  console.error('用法: count TEXT | count-file PATH | version');
  process.exitCode = 2;
}
`;

/** Takes the address of its consent page as the first argument. */
export const TODO_PROGRAM = String.raw`'use strict';
const { existsSync, readFileSync, rmSync, writeFileSync } = require('node:fs');
const { join } = require('node:path');
const [consentPage, command, argument] = process.argv.slice(2);
const grantFile = join(process.env.DEVU_CONNECTOR_PROFILE, 'grant');
const listFile = join(process.env.DEVU_CONNECTOR_PROFILE, 'todos.json');
const print = (value) => console.log(JSON.stringify(value));
const todos = existsSync(listFile) ? JSON.parse(readFileSync(listFile, 'utf8')) : [];

function fail(error) {
  console.error(JSON.stringify({ error }));
  process.exitCode = 1;
}

function login() {
  const state = require('node:crypto').randomUUID();
  const server = require('node:http').createServer((request, response) => {
    const query = new URL(request.url, 'http://127.0.0.1').searchParams;
    if (query.get('state') !== state) return response.writeHead(400).end();
    response.writeHead(200, { 'Content-Type': 'text/plain; charset=utf-8' });
    response.end('可以回到 PelvoDevu 了。', () => server.close().closeAllConnections());
    if (!query.has('code')) return fail('AUTH_DENIED');
    writeFileSync(grantFile, '');
    print(query.has('partial') ? { warning: 'PARTIAL_AUTHORIZATION' } : { ok: true });
  });
  server.listen(0, '127.0.0.1', () => {
    const query = new URLSearchParams({ redirect_uri: 'http://127.0.0.1:' + server.address().port + '/callback', state });
    console.log('DEVU_AUTH_URL ' + consentPage + '?' + query);
  });
}

if (command === 'login') {
  login();
} else if (command === 'status') {
  print({ protocolVersion: 1, authenticated: existsSync(grantFile) });
} else if (command === 'logout') {
  rmSync(grantFile, { force: true });
} else if (!existsSync(grantFile)) {
  fail('AUTH_REQUIRED');
} else if (command === 'add' && argument) {
  writeFileSync(listFile, JSON.stringify([...todos, argument]));
  print({ todos: [...todos, argument] });
} else if (command === 'list') {
  print({ todos });
} else {
  console.error('用法: add TEXT | list');
  process.exitCode = 2;
}
`;
