/*
 * Gives each kind of file change a Chinese label and an icon, in a record that the type checker
 * keeps complete.
 */
import { FilePen, FilePlus, FileX, type LucideIcon } from 'lucide-react';
import type { FileChange } from '../../agent/activity/lineDiff.ts';

interface FileChangeKind {
  readonly label: string;
  readonly icon: LucideIcon;
}

export const fileChangeKinds: Readonly<Record<FileChange['kind'], FileChangeKind>> = {
  create: { label: '创建', icon: FilePlus },
  edit: { label: '编辑', icon: FilePen },
  delete: { label: '删除', icon: FileX },
};
