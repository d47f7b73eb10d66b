/** By the name of the processor architecture: "x64" or "arm64". */
export type PerArch = Partial<Record<string, string>>;

type LoginKind = 'none' | 'dws' | 'lark' | 'wecom' | 'cli' | 'github-device' | 'api-key' | 'vendor-cli' | 'remote-mcp';

export interface StatusProbe {
  args: string[];
  /** `path` and `jsonPath` are member names joined by dots. */
  expect: { type: 'exit-zero' | 'stdout-includes' | 'stdout-excludes' | 'json-flag'; text?: string; path?: string };
  /** Its first group is the user's name. */
  userNamePattern?: string;
  userNameProbe?: { args: string[]; jsonPath: string };
  /** For a tool whose status is the same while its service is away: what `userNameProbe` prints after a lost sign-in. */
  signedOutPattern?: string;
}

/** Handed to the bridge script whole. */
interface BridgeSettings {
  endpoint: string;
  /** "key" if the credential is a single key. */
  auth?: string;
  [setting: string]: unknown;
}

export interface CliLogout {
  kind: 'cli-logout';
  args: string[];
  /** For tools that know several accounts and then sign out only one that is named. */
  accountOption?: string;
}

/** How a built-in connector's tool is installed and run. Paths are written with "/". */
export interface ConnectorRuntimeSpec {
  id: string;
  /** Absent for a native executable. */
  cliRuntime?: 'node';
  /** The executable in the connector's folder, without ".exe". For a Node tool, its shim. */
  exeName: string;
  /** In the resources: a copy of the executable, bridge scripts, and the folder "skills". */
  bundledDir?: string;
  nodeEntry?: string;
  /** A bridge script that runs instead of `nodeEntry`. */
  bundledNodeEntry?: string;
  bundledSupportFiles?: string[];
  remoteMcp?: BridgeSettings;
  vendorCli?: BridgeSettings;
  shimName?: string;
  /** The tool needs the SDK's Command Line Tools. */
  cltPrereq?: boolean;
  statusProbe?: StatusProbe;

  /** "{arch}" in an address or a file name stands for "amd64" or "arm64". */
  directDownload?: { urls: string[]; sha256?: PerArch; exePathInZip: string };
  /** A name with an exact version. */
  npmPackage?: string;
  npmRegistry?: 'official';
  /** Without it, the executable is at `platformExePath`. */
  npmLayout?: 'assets-zip' | 'postinstall-download' | 'node-package';
  npmAssets?: {
    exeZipName?: string;
    skillsZipName?: string;
    installerScript?: string;
    installedExePath?: string;
    /** Of the executable that `installerScript` downloads. */
    sha256?: PerArch;
    platformExePath?: PerArch;
  };
  skillFromPackage?: { file: string; dirName: string };
  skillDownload?: { urls: string[]; dirName: string; sha256?: string };
  skillsViaCli?: boolean;

  /** The connector's skills are one folder of this name. */
  skillRootDirName?: string;
  skillDirs?: string[];
  /** Selects the skills if neither of the above does. */
  skillPrefix?: string;
  connectorSkillsSubDir?: string;
  /** A checkout two levels above the resources, and the skill folders in it. */
  devRepoDirName?: string;
  devRepoSkillsDirs?: string[];
  /** In the folder "bundled-skills" of `bundledDir`. */
  bundledSkillNames?: string[];

  loginKind: LoginKind;
  loginTimeoutMs?: number;
  loginArgs?: string[];
  loginTwoStep?: { initArgs: string[]; pollArgs: string[] };
  /** Opens the first address that the login prints. */
  loginUrlExtraction?: boolean;
  /** Where the tool keeps its sign-in, relative to the home folder. Unbinding deletes these files. */
  credentialFiles?: string[];
  unbind: CliLogout | { kind: 'local-cleanup'; removeInstall?: boolean };
}

/** Whether the name is one of the connector's skills. A user's own skill may match by its prefix. */
export function connectorOwnsSkill(spec: ConnectorRuntimeSpec, name: string): boolean {
  const { skillDirs, skillPrefix } = spec;
  if (name === spec.skillRootDirName || spec.bundledSkillNames?.includes(name)) return true;
  return skillDirs ? skillDirs.includes(name) : !!skillPrefix && name.startsWith(skillPrefix);
}
