/*
 * Keeps the TLS identity of the development server in one folder. The first call creates an
 * authority certificate and a server certificate signed with it. Later calls read the same files
 * back, so a client that trusts the CA file can keep doing so across restarts.
 */
import { existsSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

const DAY_MS = 24 * 60 * 60 * 1000;
const DNS_NAME = 2;
const IP_ADDRESS = 7;

export interface Authority {
  caFile: string;
  /** The server's private key and certificate. */
  key: string;
  cert: string;
}

/** Loads the certificate authority from `dir`, creating it on first use. */
export async function openAuthority(dir: string): Promise<Authority> {
  const [caFile, keyFile, certFile] = [join(dir, 'ca.pem'), join(dir, 'server.key'), join(dir, 'server.pem')];
  // The server certificate is written last, so its presence shows that the CA file and the key
  // were written before it. A first run that stopped halfway starts over.
  if (!existsSync(certFile)) {
    const { authority, server } = await createCertificates();
    await mkdir(dir, { recursive: true });
    await writeFile(caFile, authority.cert);
    await writeFile(keyFile, server.private, { mode: 0o600 });
    await writeFile(certFile, server.cert);
  }
  const [key, cert] = await Promise.all([readFile(keyFile, 'utf8'), readFile(certFile, 'utf8')]);
  return { caFile, key, cert };
}

async function createCertificates() {
  const { generate } = await import('selfsigned');
  // Validity begins a day in the past, so a client whose clock runs a little behind still accepts
  // the certificates.
  const common = {
    keyType: 'ec',
    algorithm: 'sha256',
    notBeforeDate: new Date(Date.now() - DAY_MS),
    notAfterDate: new Date(Date.now() + 3650 * DAY_MS),
  } as const;
  const authority = await generate([{ name: 'commonName', value: 'PelvoDevu development authority' }], {
    ...common,
    extensions: [
      { name: 'basicConstraints', cA: true, critical: true },
      { name: 'keyUsage', keyCertSign: true, critical: true },
    ],
  });
  // The authority's private key signs here and is not written to disk, so adding a host name takes
  // a whole new set of files.
  const server = await generate([{ name: 'commonName', value: '127.0.0.1' }], {
    ...common,
    ca: { key: authority.private, cert: authority.cert },
    extensions: [
      { name: 'basicConstraints', cA: false, critical: true },
      {
        name: 'subjectAltName',
        altNames: [
          { type: IP_ADDRESS, ip: '127.0.0.1' },
          { type: DNS_NAME, value: 'localhost' },
          { type: DNS_NAME, value: '*.pelvodevu.test' },
        ],
      },
    ],
  });
  return { authority, server };
}
