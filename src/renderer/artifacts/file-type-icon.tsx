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

const ICONS: [LucideIcon, RegExp][] = [
  [FileSpreadsheet, /\.(?:xls[xm]?|csv|tsv|et|numbers)$/i],
  [Presentation, /\.ppt[xm]?$/i],
  [FileImage, /\.(?:png|jpe?g|gif|webp|svg|bmp)$/i],
  [FilePlay, /\.(?:mp[34]|m4[av]|wav|flac|ogg|webm|mov)$/i],
  [FileArchive, /\.(?:zip|rar|7z|t?gz|tar)$/i],
  [FileCode, /\.(?:[jt]sx?|py|java|c|cpp|cs|go|rs|sh|ps1|html?|css|json|ya?ml|xml|sql)$/i],
  [FileText, /\.(?:docx?|pdf|md|txt|rtf|wps)$/i],
];

export function FileTypeIcon({ name }: { name: string }) {
  const Icon = ICONS.find(([, names]) => names.test(name))?.[0] ?? File;
  return <Icon />;
}
