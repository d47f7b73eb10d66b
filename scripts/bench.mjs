// Runs the benchmarks, or only the named ones: npm run bench -- start bridge. With --heavy, on a large data folder too
import { runProgram } from './run-program.mjs';

await runProgram('bench');
