/*
 * Compares the application's bridge with a bare WebSocket that echoes text to an empty page. Each
 * run times the echo first and a bridge call second, so a drift in the machine's load reaches both
 * lists, and the row sets the bridge's figures against those of the echo.
 */
import type { TestComputer } from '../support/application.ts';
import type { Row } from './measure.ts';
import { openApplication, openEmptyPage } from './windows.ts';

const RUNS = 9;
const CALLS = 500;

/** Measures sequential round trips from the window to the core. */
export async function measureBridge(computer: TestComputer): Promise<Row[]> {
  const application = await openApplication(computer);
  const emptyPage = await openEmptyPage(computer, (socket) => {
    socket.on('message', (data) => socket.send(String(data)));
  });
  // The echo has one reply handler that each call replaces, so a call may start only after the
  // previous one has been answered.
  await emptyPage.page.evaluate(`new Promise((resolve) => {
    const socket = new WebSocket('ws://' + location.host);
    socket.onopen = resolve;
    window.echo = (text) => new Promise((onReply) => {
      socket.onmessage = onReply;
      socket.send(text);
    });
  })`);

  const figures: number[] = [];
  const floors: number[] = [];
  // The first run is a warm-up.
  for (let run = 0; run <= RUNS; run += 1) {
    const floor = await emptyPage.page.evaluate<number>(timeOfOne(`echo('{"id":1,"op":"app.getVersion","args":[]}')`));
    const figure = await application.page.evaluate<number>(timeOfOne('zarn.app.getVersion()'));
    if (run === 0) continue;
    floors.push(floor);
    figures.push(figure);
  }
  await emptyPage.close();
  await application.close();
  return [{ what: 'Bridge call', floor: 'bare WebSocket echo', unit: 'µs', figures, floors, aim: { timesFloor: 1.5 } }];
}

/** Returns an expression that evaluates to the mean time per call in microseconds. */
function timeOfOne(call: string): string {
  // The calls run one after another. If all 500 take 100 ms, the result is 100 / 500 * 1000 = 200
  // µs.
  return `(async () => {
    const startedAt = performance.now();
    for (let done = 0; done < ${CALLS}; done += 1) await ${call};
    return ((performance.now() - startedAt) / ${CALLS}) * 1000;
  })()`;
}
