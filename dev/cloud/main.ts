import { startCloud } from './cloud.ts';

// node main.js FOLDER [PORT]
const [dir, port] = process.argv.slice(2);
if (!dir) throw new Error('Name the folder in which the cloud keeps its authority');

const { services, caFile, close } = await startCloud({ dir, port: port ? Number(port) : undefined });
console.log(JSON.stringify({ services, caFile }));

// The parent holds the other end: when it is gone, so is the cloud.
process.stdin.resume().on('end', () => void close().then(() => process.exit()));
