import type { ComponentProps, ReactNode } from 'react';
import { classes } from '../shell/classes.ts';

/** The card around a composer; what asks the user before the next message stands in it, too. */
export function ChatCard({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      className={classes(
        'ov-chat-card overflow-hidden rounded-xl border border-border-secondary bg-background-primary shadow-md',
        'focus-within:border-border-tertiary',
        // Marks the card while files are dragged over the page around it.
        'in-data-[attachment-drag=active]:relative in-data-[attachment-drag=active]:border-ring-info! in-data-[attachment-drag=active]:after:absolute',
        'in-data-[attachment-drag=active]:after:inset-0 in-data-[attachment-drag=active]:after:grid in-data-[attachment-drag=active]:after:place-items-center',
        "in-data-[attachment-drag=active]:after:bg-background-primary/90 in-data-[attachment-drag=active]:after:text-sm in-data-[attachment-drag=active]:after:content-['松开以添加图片或文件']",
        className,
      )}
      {...rest}
    />
  );
}

/** The buttons under the text; their icons stand on its edges. */
export function ComposerBar({ children }: { children: ReactNode }) {
  return <div className="mt-1 -mr-1 -ml-1.5 flex items-center gap-0.5">{children}</div>;
}
