import type { ReactNode } from 'react';

/** The strip at the foot of a composer that says where and how a new chat will run. */
export function ProjectFooter({ children }: { children: ReactNode }) {
  return (
    <div className="flex items-center gap-0.5 border-t bg-background-secondary px-1 py-[5px]">
      {children}
    </div>
  );
}
