import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/** Whether a command needs the user's approval. The file is read for each command. */
export function asksForCommands(workspace: string): boolean {
  const config = readFileSync(join(workspace, 'config.yaml'), 'utf8');
  const section = /^permissions:.*\n((?:[ #].*\n|\n)*)/m.exec(config)?.[1] ?? '';
  const value = (key: string) => new RegExp(`^ +${key}: *["']?(\\w+)`, 'm').exec(section)?.[1];
  return value('enabled') !== 'false' && value('bash') !== 'allow';
}
