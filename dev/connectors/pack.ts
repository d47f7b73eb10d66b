import { createHash, sign } from 'node:crypto';
import { buildPack, type PackFiles } from '../cloud/gallery/packs.ts';
import { PUBLISHER, type SigningKey } from './signing-key.ts';

export interface ConnectorSource {
  id: string;
  kind: 'cli' | 'mcp';
  /** Defaults to "1.0.0". */
  version?: string;
  display: { name: string; description: string; examples: string[] };
  auth: { mode: string; [member: string]: unknown };
  /** The content of "cli.json" or "mcp.json". */
  config: object;
  /** Instructions by the last part of the skill's name. */
  skills: Record<string, string>;
  files?: PackFiles;
  /** Replaces members of the manifest. */
  manifest?: object;
}

export interface PackOptions {
  /** Defaults to 1. */
  releaseSequence?: number;
  /** Replaces members of the release before it is signed. */
  release?: object;
  /** Replaces or adds entries after signing. */
  tampered?: PackFiles;
}

/** Returns the files of a package, without its release and signature. */
export function connectorFiles(source: ConnectorSource): PackFiles {
  const { id, kind, version = '1.0.0', display, auth } = source;
  const skills = Object.entries(source.skills).map(([name, text]) => ({ name: `connector-${id}-${name}`, text }));
  const manifest = {
    id,
    publisher: PUBLISHER,
    version,
    hostApi: '>=2.0.0 <3.0.0',
    platforms: ['x64', 'arm64'].map((arch) => ({ os: 'win32', arch })),
    kind,
    config: `${kind}.json`,
    skills: skills.map(({ name }) => name),
    display,
    auth: { profileSchema: '1', ...auth },
    ...source.manifest,
  };
  const skillFiles = skills.map(({ name, text }): [string, string] => [
    `skills/${name}/SKILL.md`,
    `---\nname: ${name}\ndescription: ${JSON.stringify(display.description)}\nversion: ${version}\n---\n${text}\n`,
  ]);
  return {
    'connector.json': JSON.stringify(manifest, null, 2),
    [`${kind}.json`]: JSON.stringify(source.config, null, 2),
    ...Object.fromEntries(skillFiles),
    ...source.files,
  };
}

/** Signs the files and returns the ZIP archive. The release's identity is taken from "connector.json". */
export function packFiles(files: PackFiles, key: SigningKey, options: PackOptions = {}): Buffer {
  const manifest = JSON.parse(Buffer.from(files['connector.json'] ?? '{}').toString()) as Record<string, unknown>;
  const { id, publisher, version, hostApi, platforms } = manifest;
  const release = JSON.stringify({
    schemaVersion: 2,
    id,
    publisher,
    version,
    hostApi,
    platforms,
    releaseSequence: options.releaseSequence ?? 1,
    keyId: key.trusted.keyId,
    files: Object.entries(files).map(([path, data]) => ({
      path,
      size: Buffer.byteLength(data),
      sha256: createHash('sha256').update(data).digest('hex'),
    })),
    ...options.release,
  });
  return buildPack({
    ...files,
    '.integrity/release.json': release,
    '.integrity/release.sig': sign(null, Buffer.from(release), key.privateKey),
    ...options.tampered,
  });
}

export function packConnector(source: ConnectorSource, key: SigningKey, options?: PackOptions): Buffer {
  return packFiles(connectorFiles(source), key, options);
}
