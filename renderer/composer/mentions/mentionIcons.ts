/*
 * Picks the glyph and colour that stand before an entry in the mention list. The kind of the entry
 * decides first, then the ending of its name, and a plain file icon is left for the rest. The
 * lookup by ending is built once, when the module loads.
 */
import {
  Command,
  Database,
  File,
  FileArchive,
  FileAudio,
  FileCode,
  FileImage,
  FileTerminal,
  FileText,
  FileVideo,
  type LucideIcon,
  Package,
  Palette,
  Settings,
} from 'lucide-react';
import { kindIcons } from '../../shell/kindIcons.ts';
import type { MentionItem } from './mentionItems.ts';

interface Icon {
  readonly glyph: LucideIcon;
  readonly colour: string;
}

/**
 * "File" has no icon here, so that files go on to the lookup by ending.
 */
const ofKind: Partial<Record<MentionItem['itemType'], Icon>> = {
  Builtin: { glyph: Command, colour: '#3b82f6' },
  Recipe: { glyph: kindIcons.workflow, colour: '#10b981' },
  Skill: { glyph: kindIcons.skill, colour: '#8b5cf6' },
  Agent: { glyph: FileTerminal, colour: '#f59e0b' },
  Directory: { glyph: kindIcons.folder, colour: '#f59e0b' },
};

/** The endings of file names; a name without a dot counts as an ending itself. */
const fileRows: readonly [glyph: LucideIcon, colour: string, endings: string][] = [
  [FileImage, '#8b5cf6', 'png jpg jpeg gif svg ico webp bmp tiff tif'],
  [FileVideo, '#ef4444', 'mp4 mov avi mkv webm flv wmv'],
  [FileAudio, '#f97316', 'mp3 wav flac aac ogg m4a'],
  [FileArchive, '#6b7280', 'zip tar gz rar 7z bz2'],
  [FileText, '#dc2626', 'pdf'],
  [Palette, '#ec4899', 'ai eps sketch fig xd psd'],
  [FileCode, '#eab308', 'js jsx ts tsx mjs cjs'],
  [FileCode, '#3b82f6', 'py pyw pyc'],
  [FileCode, '#f97316', 'html htm xhtml'],
  [FileCode, '#06b6d4', 'css scss sass less stylus'],
  [FileText, '#10b981', 'json xml yaml yml toml csv'],
  [FileText, '#6366f1', 'md markdown mdx'],
  [Database, '#059669', 'sql db sqlite sqlite3'],
  [
    Settings,
    '#6b7280',
    'env ini cfg conf config gitignore dockerignore editorconfig prettierrc eslintrc dockerfile makefile rakefile gemfile',
  ],
  [FileText, 'var(--color-text-secondary)', 'txt log readme license changelog contributing'],
  [Package, '#7c3aed', 'exe app deb rpm dmg pkg msi'],
  [FileTerminal, '#059669', 'sh bash zsh fish bat cmd ps1 rb pl php'],
];
/**
 * Spreads each row into one key per ending. If an ending stood in two rows, the later row would
 * win.
 */
const ofFile = new Map(
  fileRows.flatMap(([glyph, colour, endings]) =>
    endings.split(' ').map((ending) => [ending, { glyph, colour }] as const),
  ),
);
const otherFile: Icon = { glyph: File, colour: '#6b7280' };

export function mentionItemIcon({ itemType, name }: MentionItem): Icon {
  // Without a dot `lastIndexOf` gives -1, so the slice starts at 0 and keeps the whole name:
  // "Dockerfile" becomes "dockerfile". ".gitignore" gives "gitignore", and "a.tar.gz" gives "gz".
  const ending = name.slice(name.lastIndexOf('.') + 1).toLowerCase();
  // The kind goes first, so a folder called "photos.png" still gets the folder icon.
  return ofKind[itemType] ?? ofFile.get(ending) ?? otherFile;
}
