// Updates a connector, and kills itself just before its Nth change of a file. Arguments: DIR PACK KEY ID N.
import fs from 'node:fs';
import { createTestManager } from '../manager.ts';

const [dir, pack, key, id, step] = process.argv.slice(2) as [string, string, string, string, string];
let changes = 0;

function countCalls(module: object, names: string[]): void {
  const functions = module as Record<string, (...args: unknown[]) => unknown>;
  for (const name of names) {
    const original = functions[name]!;
    functions[name] = (...args) => {
      changes += 1;
      if (changes === Number(step)) process.kill(process.pid, 'SIGKILL');
      return original(...args);
    };
  }
}

async function update(): Promise<void> {
  const { manager, offer } = createTestManager(dir, { trustKeys: [JSON.parse(key)] });
  offer(id, fs.readFileSync(pack));
  countCalls(fs, ['renameSync', 'rmSync']);
  countCalls(fs.promises, ['rename', 'rm', 'cp', 'link']);
  await manager.checkUpdate(id);
  await manager.install(id);
  manager.invalidateSession();
}

void update();
