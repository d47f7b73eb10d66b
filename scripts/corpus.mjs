// Opens every office file under a folder: npm run corpus -- FOLDER [SCREENSHOTS | --edit OUT]
import { runProgram } from './run-program.mjs';

await runProgram('corpus');
