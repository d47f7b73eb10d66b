// Loaded by a connector's command shim: passes the command to the core's broker and prints the result.
// It starts once per command, so it loads nothing but built-in modules. A frame is a 4-byte length and JSON text.
'use strict';
const { readFileSync } = require('node:fs');
const { connect } = require('node:net');

const UNREACHABLE = { stdout: '', stderr: '连接器命令通道不可用，请确认应用已登录并重新连接该连接器\n', exitCode: 1 };

function request(id, configPath) {
  return new Promise((resolve, reject) => {
    const { address, token } = JSON.parse(readFileSync(configPath, 'utf8'));
    const body = Buffer.from(JSON.stringify({ token, id, args: process.argv.slice(2), cwd: process.cwd() }));
    const header = Buffer.alloc(4);
    header.writeUInt32LE(body.length);
    const chunks = [];
    connect(address)
      .on('data', (chunk) => chunks.push(chunk))
      .on('error', reject)
      .on('end', () => resolve(Buffer.concat(chunks)))
      .write(Buffer.concat([header, body]));
  });
}

exports.run = async ({ id, configPath }) => {
  const { stdout, stderr, exitCode } = await request(id, configPath)
    .then((frame) => JSON.parse(frame.toString('utf8', 4)))
    .catch(() => UNREACHABLE);
  // The reader may close the pipe early, as `head` does.
  if (stdout) process.stdout.on('error', () => undefined).write(stdout);
  if (stderr) process.stderr.write(stderr);
  process.exitCode = exitCode;
};
