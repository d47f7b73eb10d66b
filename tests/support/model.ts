import { onTestFinished } from 'vitest';
import { COMPLETIONS_PATH } from '../../dev/cloud/model-api.ts';
import { control } from './journey.ts';

/** Keeps every turn thinking until the returned function is called, however long the steps in between take. */
export function holdModel(): () => void {
  let answer = () => {};
  control.delays[COMPLETIONS_PATH] = new Promise((resolve) => (answer = resolve));
  const release = () => {
    delete control.delays[COMPLETIONS_PATH];
    answer();
  };
  onTestFinished(release);
  return release;
}
