// The main script within "PelvoDevu.exe". It starts the application, unless the application itself starts the program as
// Node, with a script.
const { runMain } = require('node:module');
const { dirname, join } = require('node:path');
const { runInThisContext } = require('node:vm');

// The program's path stands twice, as there is no script's path.
process.argv.splice(1, 1);
const [, first = '', code] = process.argv;
if (first === '-e') {
  runInThisContext(code);
} else {
  if (!first || first.startsWith('-')) process.argv.splice(1, 0, join(dirname(process.execPath), 'core', 'main.js'));
  runMain();
}
