import {
  FileImage,
  FileMusic,
  FilePlay,
  FileSpreadsheet,
  FileText,
  type LucideIcon,
  Presentation,
} from 'lucide-react';
import { fileExtension } from '../../agent/paths.ts';
import { classes } from '../classes.ts';
import { mediaTypeOf } from './fileKinds.ts';

const mediaLooks: Readonly<Record<string, [LucideIcon, string]>> = {
  video: [FilePlay, 'text-violet-600 dark:text-violet-400'],
  audio: [FileMusic, 'text-amber-600 dark:text-amber-400'],
  image: [FileImage, 'text-violet-600 dark:text-violet-400'],
};

function lookOf(name: string): [LucideIcon, string] {
  const extension = fileExtension(name);
  if (/xls|csv|tsv/.test(extension)) return [FileSpreadsheet, 'text-text-success'];
  if (extension.includes('ppt')) return [Presentation, 'text-orange-600 dark:text-orange-400'];
  const media = mediaLooks[mediaTypeOf(name)];
  if (media) return media;
  if (extension === 'pdf') return [FileText, 'text-text-danger'];
  if (extension.startsWith('doc')) return [FileText, 'text-text-info'];
  return [FileText, 'text-teal-600 dark:text-teal-400'];
}

interface FileTypeIconProps {
  /** A file name or path. */
  name: string;
  className?: string;
}

export function FileTypeIcon({ name, className }: FileTypeIconProps) {
  const [Icon, colour] = lookOf(name);
  return <Icon aria-hidden className={classes('size-[19px] shrink-0', colour, className)} />;
}
