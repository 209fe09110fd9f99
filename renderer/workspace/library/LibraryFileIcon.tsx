import {
  File,
  FileText,
  Folder,
  Globe,
  Image,
  type LucideIcon,
  Play,
  Presentation,
  Sheet,
} from 'lucide-react';
import { libraryFileType } from './libraryItems.ts';

const looks: Readonly<Record<ReturnType<typeof libraryFileType>, [LucideIcon, string]>> = {
  网页: [Globe, '#8b6adb'],
  文档: [FileText, '#0aabb9'],
  表格: [Sheet, '#24aa72'],
  演示: [Presentation, '#e87643'],
  图片: [Image, '#3d83df'],
  音视频: [Play, '#9775df'],
  其他: [File, '#7b8190'],
};
const PDF_COLOUR = '#dc5558';

interface LibraryFileIconProps {
  name: string;
  directory?: boolean | undefined;
}

/** The badge before the name of a file; a folder has its plain sign. */
export function LibraryFileIcon({ name, directory }: LibraryFileIconProps) {
  if (directory) {
    return (
      <Folder
        aria-hidden
        strokeWidth={1.5}
        className="size-5 shrink-0 fill-current/15 text-[#d79645]"
      />
    );
  }
  const [Icon, colour] = looks[libraryFileType(name)];
  return (
    <span
      aria-hidden
      style={{ backgroundColor: /\.pdf$/i.test(name) ? PDF_COLOUR : colour }}
      className="grid size-5 shrink-0 place-items-center rounded-sm text-white"
    >
      <Icon strokeWidth={2} className="size-3! text-white" />
    </span>
  );
}
