// Runs under Wine. Evaluates the functions that `windows-platform.ts` sends, and returns their results.
import { connect } from 'node:net';
import { createInterface } from 'node:readline';
import { runInThisContext } from 'node:vm';
import { errorMessage } from '#shared/lib/errors';
import { followTimeZone } from '../../../src/core/app/time-zone.ts';
import { removePath } from '../../../src/core/base/files/remove-path.ts';
import { createWindowsPlatform } from '../../../src/shell/platform/windows/index.ts';
import { createWindowsOfficeTools } from '../../../src/shell/platform/windows/office.ts';

const platform = createWindowsPlatform(undefined, process.env);
// Functions arrive as text and are compiled in the global scope, where this module's imports are
// out of reach. Whatever they use besides their parameters has to be put on `globalThis` here.
Object.assign(globalThis, { officeTools: createWindowsOfficeTools(process.env), removePath, followTimeZone });
const socket = connect(Number(process.argv[2]), '127.0.0.1');
socket.on('close', () => process.exit());

// Lines aren't held back while an earlier function is still running, so replies can leave in
// another order than the requests came. The `id` tells them apart.
createInterface(socket).on('line', async (line) => {
  const { id, source, argument } = JSON.parse(line) as { id: number; source: string; argument: unknown };
  const reply = (outcome: object) => socket.write(`${JSON.stringify({ id, ...outcome })}\n`);
  try {
    // The parentheses make the text an expression, so its value is the function itself.
    const evaluated = runInThisContext(`(${source})`) as (...args: unknown[]) => unknown;
    reply({ result: await evaluated(platform, argument) });
  } catch (error) {
    reply({ error: errorMessage(error) });
  }
});
