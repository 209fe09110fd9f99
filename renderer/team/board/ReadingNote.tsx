import type { ReactNode } from 'react';
import { Spinner } from '../../shell/ui/Spinner.tsx';

/** Stands in the task centre until its content is there. */
export const ReadingNote = ({ children }: { children: ReactNode }) => (
  <output className="flex flex-1 items-center justify-center gap-2 text-text-secondary">
    <Spinner className="size-4" />
    {children}
  </output>
);
