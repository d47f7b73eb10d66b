/*
 * Times the logger on a fixed set of lines against direct synchronous writes of the same lines to
 * a file. Each run does both in a new temporary directory, which is deleted afterwards, so no run
 * appends to an earlier run's files.
 */
import { closeSync, mkdtempSync, openSync, rmSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { createLogger } from '#core/base';
import type { TestComputer } from '../support/application.ts';
import type { Row } from './measure.ts';

const RUNS = 5;
const LINES = 100_000;
/**
 * None of these strings occurs in the lines below, so the figure stands for lines without a match.
 */
const SECRETS = ['a'.repeat(48), 'b'.repeat(900), 'c'.repeat(64)];

/** Measures logging, which is synchronous and blocks the core. */
export async function measureLog(computer: TestComputer): Promise<Row[]> {
  const figures: number[] = [];
  const floors: number[] = [];
  // The first run is a warm-up.
  for (let run = 0; run <= RUNS; run += 1) {
    const dir = mkdtempSync(join(computer.dir, 'log-'));
    const file = openSync(join(dir, 'bare.log'), 'a');
    const floor = timeOfLines((line) => writeSync(file, `2024-03-07 00:00:00.000 INFO ${line}\n`));
    closeSync(file);
    const log = createLogger(join(dir, 'logs'));
    log.guard(() => SECRETS);
    const figure = timeOfLines((line) => log.info(line));
    // Disposed before the directory holding its files is deleted.
    log.dispose();
    rmSync(dir, { recursive: true });
    if (run === 0) continue;
    floors.push(floor);
    figures.push(figure);
  }
  const what = `Log: ${LINES.toLocaleString('en')} lines`;
  return [{ what, unit: 'ms', figures, floor: 'bare writes of them', floors, aim: { timesFloor: 5 } }];
}

function timeOfLines(write: (line: string) => void): number {
  const startedAt = performance.now();
  for (let index = 0; index < LINES; index += 1)
    write(`[runtime:out] 会话 ${index} 的工具调用已完成 elapsedMs=${index % 977}`);
  return performance.now() - startedAt;
}
