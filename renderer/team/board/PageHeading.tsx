/*
 * Renders the title of a task centre page with a line of explanation below it.
 */
import type { ReactNode } from 'react';

interface PageHeadingProps {
  title: string;
  children: ReactNode;
}

export const PageHeading = ({ title, children }: PageHeadingProps) => (
  <header className="mb-3 min-w-0 flex-1">
    <h3 className="text-md font-semibold">{title}</h3>
    <p className="text-pretty text-text-secondary">{children}</p>
  </header>
);
