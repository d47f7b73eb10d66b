/*
 * Gives each mode its label, home page title and icon; the `Record` type makes a forgotten mode a
 * compile error.
 */
import { BriefcaseBusiness, CodeXml, type LucideIcon, Palette } from 'lucide-react';
import type { DevuMode } from '#shared/chat/chat';

export const MODES: Record<DevuMode, { label: string; title: string; icon: LucideIcon }> = {
  devu: { label: '办公', title: '今天要完成什么？', icon: BriefcaseBusiness },
  code: { label: '代码', title: '今天要写什么代码？', icon: CodeXml },
  design: { label: '设计', title: '今天要设计什么？', icon: Palette },
};
