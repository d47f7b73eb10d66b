// Kills processes and signs out at random moments of a working day: npm run faults -- --runs 50 --seed 1
import { runProgram } from './run-program.mjs';

await runProgram('faults');
