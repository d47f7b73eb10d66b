import {
  Brain,
  CircleUser,
  Globe,
  Info,
  type LucideIcon,
  Monitor,
  Palette,
  Puzzle,
  Shield,
  Sparkles,
} from 'lucide-react';
import type { ComponentType } from 'react';
import type { MessageKey } from '../preferences/dict.ts';
import { UpdateBadge } from '../updates/update-badge.tsx';
import { AboutSettings } from './about-settings.tsx';
import { AccountSettings } from './account-settings.tsx';
import { LocalPreferencesSettings } from './local-preferences.tsx';
import { MemoryEvolutionPage } from './memory/memory-page.tsx';
import { ModelSettings } from './model-settings.tsx';
import { NetworkSettings } from './network-settings.tsx';
import { PluginSettings } from './plugin-settings.tsx';
import { PreferenceSettings } from './preference-settings.tsx';
import { SandboxSecuritySettings } from './sandbox-settings.tsx';

export interface Section {
  id: string;
  /** Other ids that open this section. */
  aliases?: string[];
  title: MessageKey;
  icon: LucideIcon;
  page: ComponentType;
  /** Shown next to the navigation entry when the page has something new. */
  badge?: ComponentType;
  /** Keeps the page mounted behind other sections, so that unsaved input is not lost. */
  keepsInput?: boolean;
}

/** In navigation order. */
export const SECTIONS: Section[] = [
  { id: 'preferences', title: 'settings.preferences', icon: Palette, page: PreferenceSettings },
  {
    id: 'account',
    aliases: ['data', 'securityCenter'],
    title: 'settings.account',
    icon: CircleUser,
    page: AccountSettings,
  },
  { id: 'system', title: 'settings.computer', icon: Monitor, page: LocalPreferencesSettings },
  { id: 'memory', title: 'settings.memory', icon: Brain, page: MemoryEvolutionPage },
  { id: 'models', title: 'settings.models', icon: Sparkles, page: ModelSettings, keepsInput: true },
  { id: 'plugins', title: 'settings.plugins', icon: Puzzle, page: PluginSettings },
  { id: 'network', title: 'settings.network', icon: Globe, page: NetworkSettings, keepsInput: true },
  { id: 'security', title: 'settings.security', icon: Shield, page: SandboxSecuritySettings },
  { id: 'about', title: 'settings.about', icon: Info, page: AboutSettings, badge: UpdateBadge },
];

export function findSection(id: string): Section | undefined {
  return SECTIONS.find((section) => section.id === id || section.aliases?.includes(id));
}
