import type { ComponentProps } from 'react';
import { classes } from '../classes.ts';
import { DialogFrame } from './DialogFrame.tsx';

/**
 * A dialog at the right edge of the window, below the title band, where Windows draws its buttons. It
 * is open for as long as it is drawn; what lies in it scrolls by itself.
 */
export function Drawer({ className, ...rest }: ComponentProps<typeof DialogFrame>) {
  return (
    <DialogFrame
      // Much moves in a drawer, and blurring the window behind it costs time in each frame.
      overlayClassName="backdrop-blur-none"
      className={classes(
        'top-12 right-0 bottom-0 left-auto max-h-none place-self-auto gap-3 overflow-hidden rounded-none rounded-tl-2xl border-r-0 border-b-0 p-0 pt-5 sm:max-w-[calc(100%-2rem)]',
        'transition-[opacity,translate] data-ending-style:translate-x-8 data-ending-style:scale-100 data-starting-style:translate-x-8 data-starting-style:scale-100',
        '[&>[data-slot=dialog-header]]:px-5',
        className,
      )}
      {...rest}
    />
  );
}
