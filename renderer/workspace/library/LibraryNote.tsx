import type { LucideIcon } from 'lucide-react';
import { Spinner } from '../../shell/ui/Spinner.tsx';

interface LibraryNoteProps {
  /** Without one the list is still being read. */
  icon?: LucideIcon;
  children: string;
}

/** Stands where a list has no rows. */
export const LibraryNote = ({ icon: Icon, children }: LibraryNoteProps) => (
  <output className="flex min-h-24 flex-col items-center justify-center gap-2 py-6 text-center text-sm text-pretty text-text-secondary">
    {Icon ? (
      <Icon aria-hidden strokeWidth={1.5} className="size-5 text-text-tertiary" />
    ) : (
      <Spinner />
    )}
    {children}
  </output>
);
