import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';

const run = promisify(execFile);

const EXTENSIONS = `[req]
distinguished_name = name
[name]
[authority]
basicConstraints = critical, CA:TRUE
keyUsage = critical, keyCertSign
[server]
basicConstraints = critical, CA:FALSE
subjectAltName = IP:127.0.0.1, DNS:localhost, DNS:*.pelvodevu.test
`;

const REQUEST = 'req -x509 -days 3650 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes'.split(' ');

export interface Authority {
  caFile: string;
  /** The server's private key and certificate. */
  key: string;
  cert: string;
}

/** Loads the certificate authority from `dir`, creating it on first use. */
export async function openAuthority(dir: string): Promise<Authority> {
  const path = (name: string) => join(dir, name);
  const caFile = path('ca.pem');
  if (!existsSync(path('server.pem'))) {
    await mkdir(dir, { recursive: true });
    await writeFile(path('openssl.cnf'), EXTENSIONS);
    const certify = async (section: string, name: string, subject: string, ...issuer: string[]) => {
      const files = ['-config', path('openssl.cnf'), '-keyout', path(`${name}.key`), '-out', path(`${name}.pem`)];
      await run('openssl', [...REQUEST, ...files, '-extensions', section, '-subj', `/CN=${subject}`, ...issuer]);
    };
    await certify('authority', 'ca', 'PelvoDevu development authority');
    await certify('server', 'server', '127.0.0.1', '-CA', caFile, '-CAkey', path('ca.key'));
  }
  const [key, cert] = await Promise.all([readFile(path('server.key'), 'utf8'), readFile(path('server.pem'), 'utf8')]);
  return { caFile, key, cert };
}
