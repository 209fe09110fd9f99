import { type ComponentProps, type ReactNode, useLayoutEffect, useRef } from 'react';
import { classes } from '../shell/classes.ts';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../shell/ui/Dialog.tsx';
import { isComposing } from '../shell/ui/keys.ts';

interface AccountDialogFrameProps extends Pick<
  ComponentProps<typeof DialogContent>,
  'className' | 'initialFocus'
> {
  title: string;
  description: string;
  /** Nothing closes it meanwhile. */
  busy?: boolean;
  /** A click beside it would throw away what was typed, so it does not close it. */
  holdsInput?: boolean;
  onClose: () => void;
  children: ReactNode;
}

/** Controls lose the focus while they are disabled; the one that had it gets it back. */
function useFocusKept(busy: boolean): void {
  const focused = useRef<Element | null>(null);
  useLayoutEffect(() => {
    if (busy) focused.current = document.activeElement;
    else if (focused.current instanceof HTMLElement) focused.current.focus();
  }, [busy]);
}

/** A dialog that is open for as long as it is drawn. */
export function AccountDialogFrame({
  title,
  description,
  busy = false,
  holdsInput = false,
  onClose,
  className,
  children,
  ...rest
}: AccountDialogFrameProps) {
  useFocusKept(busy);
  return (
    <Dialog
      open
      disablePointerDismissal={holdsInput}
      onOpenChange={(_, { event }) => {
        if (!busy && !(event instanceof KeyboardEvent && isComposing(event))) onClose();
      }}
    >
      <DialogContent
        className={classes('flex flex-col text-sm', className)}
        showCloseButton={!busy}
        {...rest}
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription className="text-pretty">{description}</DialogDescription>
        </DialogHeader>
        {children}
      </DialogContent>
    </Dialog>
  );
}
