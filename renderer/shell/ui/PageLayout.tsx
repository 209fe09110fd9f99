import type { ReactNode } from 'react';
import { classes } from '../classes.ts';

interface PageLayoutProps {
  children: ReactNode;
  backgroundColor?: string;
}

/** The frame of a full page: a column as high as the window, clear of the title band. */
export function PageLayout({
  children,
  backgroundColor = 'bg-background-primary',
}: PageLayoutProps) {
  return (
    <div className="h-dvh">
      <div className={classes('flex h-full min-h-0 flex-col pt-8', backgroundColor)}>
        {children}
      </div>
    </div>
  );
}
