import type { ReactNode } from 'react';
import { classes } from '../classes.ts';

interface PageLayoutProps {
  children: ReactNode;
  removeTopPadding?: boolean;
  backgroundColor?: string;
}

/** The frame of a full page: a column as high as the window, clear of the title band. */
export function PageLayout({
  children,
  removeTopPadding = false,
  backgroundColor = 'bg-background-primary',
}: PageLayoutProps) {
  return (
    <div className="h-dvh">
      <div
        className={classes(
          'flex h-full min-h-0 flex-col',
          backgroundColor,
          !removeTopPadding && 'pt-8',
        )}
      >
        {children}
      </div>
    </div>
  );
}
