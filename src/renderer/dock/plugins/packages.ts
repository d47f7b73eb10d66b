/*
 * Turns a declaration and its module into a manifest, and passes the manifest to the registry
 * unless the user's preferences switch the plug-in off. Validation comes first, then the
 * preference check and registration, and last the sync of the skills that the plug-in carries.
 * Records and manifests are kept for disabled packages too, so that the rest of the app can still
 * name them. Preferences live in two id lists in the page's storage, while a record's state is
 * fixed when its package is loaded.
 */
import { type PageStorage, readStored, writeStored } from '../../store/page-storage.ts';
import { formatDeclarationIssues, validateDockPluginDeclaration } from './declaration.ts';
import type { DockPluginManifest, DockPluginModule } from './registry.ts';

const DISABLED_KEY = 'zarn.dockPluginDisabled';
/** Plug-ins that the user switched on although they are off by default. */
const ENABLED_KEY = 'zarn.dockPluginEnabled';
/**
 * These stay off until their id is in the list of enabled plug-ins.
 */
const DEFAULT_DISABLED = ['pdf', 'word', 'excel', 'pptx', 'sheet-editor', 'word-editor', 'git'];

export interface DockPackageRecord {
  id: string;
  track: 'builtin' | 'dev';
  version: string;
  title: string;
  skills: string[];
  /** As decided when the window started. */
  state: 'active' | 'disabled';
}

interface DockPackagesDeps {
  storage: PageStorage;
  registerDockPlugin(manifest: DockPluginManifest): void;
  /** Restores or removes the skills that a plug-in carries. */
  syncPluginSkillState(id: string, isRegistered: boolean, skills: string[]): void;
  warn(message: string): void;
}

export type DockPackages = ReturnType<typeof createDockPackages>;

/** Validates plug-in packages and registers those that the user's preferences allow. */
export function createDockPackages({ storage, registerDockPlugin, syncPluginSkillState, warn }: DockPackagesDeps) {
  const packageRecords = new Map<string, DockPackageRecord>();
  const packageManifests = new Map<string, DockPluginManifest>();

  // Reads the storage anew on each call. A stored value that isn't an array counts as an empty
  // set, and entries that aren't strings are dropped.
  function readIdSet(key: string): Set<string> {
    const stored = readStored(storage, key);
    return new Set(Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : []);
  }

  // The disabled list wins over the enabled one. `git` is off if it is in neither list, on if it
  // is only in the enabled one, and off if it is in both.
  function isPluginDisabledByPreference(id: string): boolean {
    return readIdSet(DISABLED_KEY).has(id) || (DEFAULT_DISABLED.includes(id) && !readIdSet(ENABLED_KEY).has(id));
  }

  /** Takes effect at the next start. */
  function setPluginPreference(id: string, isEnabled: boolean): void {
    const others = (key: string) => [...readIdSet(key)].filter((each) => each !== id);
    // The id moves from one list to the other. Enabling `git` while the disabled list holds `git`
    // and `pdf` adds it to the enabled list and leaves `pdf` in the disabled one.
    const [chosen, opposite] = isEnabled ? [ENABLED_KEY, DISABLED_KEY] : [DISABLED_KEY, ENABLED_KEY];
    writeStored(storage, chosen, [...others(chosen), id]);
    writeStored(storage, opposite, others(opposite));
  }

  // Returns whether the manifest went to the registry. The record and the manifest are stored
  // either way.
  function registerPackageRecord(record: DockPackageRecord, manifest: DockPluginManifest): boolean {
    const isDisabled = isPluginDisabledByPreference(record.id);
    packageManifests.set(record.id, manifest);
    packageRecords.set(record.id, isDisabled ? { ...record, state: 'disabled' } : record);
    if (!isDisabled) registerDockPlugin(manifest);
    return !isDisabled;
  }

  /** Returns false if the package is invalid. A package that the user switched off still counts as loaded. */
  function loadPluginPackage(declared: unknown, module: DockPluginModule, track: DockPackageRecord['track']): boolean {
    const result = validateDockPluginDeclaration(declared);
    if (!result.ok) {
      // The value failed validation and may even be null, so `Object` guards the access. A missing
      // id becomes empty, which the formatter shows as `?`.
      const issues = formatDeclarationIssues(String(Object(declared).id ?? ''), result.issues);
      warn(`[dock-plugins] 声明文件校验失败，拒绝装载：${issues}`);
      return false;
    }
    const { id, version, title, icon, entryMenu, singleton, layout, viewLabel, fileBindings, skills } =
      result.declaration;
    // A module may leave out its id, but one that it states must be that of the declaration.
    if (module.id !== undefined && module.id !== id) {
      warn(`[dock-plugins] 行为层 id（${module.id}）与声明文件 id（${id}）不一致，拒绝装载`);
      return false;
    }
    const slugs = skills?.map(({ slug }) => slug) ?? [];
    // The order in the manifest matters. The module is spread after the declared fields, so its
    // title or file bindings replace theirs, and `id` comes last so that an undefined `id` in the
    // module can't erase it.
    const isRegistered = registerPackageRecord(
      { id, track, version, title, skills: slugs, state: 'active' },
      {
        title,
        icon: icon ?? id,
        entryMenu,
        singleton,
        layout: layout ?? 'preview',
        viewLabel,
        ...(fileBindings?.length ? { fileBindings } : {}),
        ...module,
        id,
      },
    );
    // Also runs for a disabled plug-in, with false, so that its skills can be removed.
    if (slugs.length > 0) syncPluginSkillState(id, isRegistered, slugs);
    return true;
  }

  return {
    packageRecords,
    packageManifests,
    loadPluginPackage,
    isPluginDisabledByPreference,
    setPluginPreference,
    // An id without a record counts as active too.
    isPluginActive: (id: string) => packageRecords.get(id)?.state !== 'disabled',
  };
}
