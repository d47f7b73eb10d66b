/*
 * Picks the icon for a file by the type that its name maps to.
 */
import {
  File,
  FileArchive,
  FileCode,
  FileImage,
  FilePlay,
  FileSpreadsheet,
  FileText,
  type LucideIcon,
  Presentation,
} from 'lucide-react';
import { type FileType, fileTypeOf } from '#shared/files/preview-kinds';

/**
 * Because the record is keyed by the icon union, a new kind without an entry fails to compile.
 */
const ICONS: Record<FileType['icon'], LucideIcon> = {
  text: FileText,
  code: FileCode,
  sheet: FileSpreadsheet,
  slides: Presentation,
  image: FileImage,
  media: FilePlay,
  archive: FileArchive,
  other: File,
};

export function FileTypeIcon({ name }: { name: string }) {
  const Icon = ICONS[fileTypeOf(name).icon];
  return <Icon />;
}
