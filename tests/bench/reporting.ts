import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { TestComputer } from '../support/application.ts';

/** Runs `work` while the application is configured without the report service and the phone relay. */
export async function withoutReporting<T>(computer: TestComputer, work: () => Promise<T>): Promise<T> {
  const file = join(computer.dir, 'installation/resources/services.json');
  const services = await readFile(file, 'utf8');
  const isLeftOut = (key: string) => key === 'conversationReport' || key === 'phoneRelay';
  await writeFile(
    file,
    JSON.stringify(JSON.parse(services), (key, value: unknown) => (isLeftOut(key) ? undefined : value)),
  );
  return work().finally(() => writeFile(file, services));
}
