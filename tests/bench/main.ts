import { TestComputer } from '../support/application.ts';
import { signIn } from '../support/person.ts';
import { measureAnswerCheck } from './answer-check.ts';
import { measureBridge } from './bridge.ts';
import { measureConversation } from './conversation.ts';
import { measureLog } from './log.ts';
import { measureLongAnswer } from './long-answer.ts';
import type { Measure, Row } from './measure.ts';
import { measureStart } from './start.ts';
import { formatTable } from './table.ts';

/** By the name that runs one alone. */
const MEASURES: Record<string, Measure> = {
  start: measureStart,
  bridge: measureBridge,
  'long-answer': measureLongAnswer,
  'answer-check': measureAnswerCheck,
  conversation: measureConversation,
  log: measureLog,
};

const names = process.argv.slice(2);
const unknown = names.find((name) => !(name in MEASURES));
if (unknown) {
  console.error(`There is no measure "${unknown}", only ${Object.keys(MEASURES).join(', ')}`);
  process.exit(1);
}

const computer = await TestComputer.create();
for (const signal of ['SIGINT', 'SIGTERM']) {
  process.once(signal, () => void computer.dispose().finally(() => process.exit(1)));
}

try {
  const page = await computer.start();
  await signIn(page);
  await computer.closeWindow(page);

  const rows: Row[] = [];
  for (const name of names.length > 0 ? names : Object.keys(MEASURES)) {
    console.log(`Measuring ${name}…`);
    rows.push(...(await MEASURES[name]!(computer)));
  }
  console.log(`\n${formatTable(rows)}`);
} finally {
  await computer.dispose();
}
