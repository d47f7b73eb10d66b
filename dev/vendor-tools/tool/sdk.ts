import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Commands, fail, print } from './run.ts';

const SKILLS = ['ovq-build', 'ovq-device'];
const CHECKS = ['vrx', 'zorvikw'];

/** The tool that needs an SDK and installs its own skills. */
export const SDK: Commands = {
  doctor({ files }) {
    const home = process.env.TELVO_SDK_HOME;
    const isReady = (name: string) => home && files.state.fault !== 'doctor-fails' && existsSync(join(home, name));
    return print({
      checks: CHECKS.map((name) =>
        isReady(name) ? { name, status: 'ok' } : { name, status: 'missing', detail: 'not found in the SDK' },
      ),
    });
  },
  'skills install'({ args }) {
    const folder = args[args.indexOf('--skills-dir') + 1];
    if (!folder) return fail('could not install the skills');
    const manifestFile = join(folder, '.manifest.json');
    const manifest = existsSync(manifestFile) ? readFileSync(manifestFile, 'utf8') : '';
    const refused = SKILLS.filter((name) => existsSync(join(folder, name)) && !manifest.includes(`"${name}"`));
    const installed = SKILLS.filter((name) => !refused.includes(name));
    for (const name of installed) {
      mkdirSync(join(folder, name), { recursive: true });
      writeFileSync(
        join(folder, name, 'SKILL.md'),
        `---\nname: ${name}\ndescription: 开发用的模拟技能\n---\nExample: ovq-cli doctor\n`,
      );
    }
    writeFileSync(manifestFile, JSON.stringify({ schemaVersion: 1, skills: installed.map((name) => ({ name })) }));
    return print({ installed, refused });
  },
  status: () => print({ authenticated: true }),
};
