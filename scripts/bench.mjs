// Runs the benchmarks, or only the named ones: npm run bench -- start bridge
import { runProgram } from './run-program.mjs';

await runProgram('bench');
