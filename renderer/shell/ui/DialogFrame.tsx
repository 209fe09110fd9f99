import type { ComponentProps, ReactNode } from 'react';
import { classes } from '../classes.ts';
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from './Dialog.tsx';
import { isComposing } from './keys.ts';
import { useFocusKept } from './useFocusKept.ts';

interface DialogFrameProps extends Pick<
  ComponentProps<typeof DialogContent>,
  'className' | 'overlayClassName' | 'initialFocus' | 'closeLabel'
> {
  title: ReactNode;
  description?: ReactNode;
  /** Nothing closes the dialog meanwhile. */
  busy?: boolean;
  /** A click beside it would throw away what was typed, so it does not close it. */
  holdsInput?: boolean;
  onClose: () => void;
  children: ReactNode;
}

/** A dialog that is open for as long as it is drawn. */
export function DialogFrame({
  title,
  description,
  busy = false,
  holdsInput = false,
  onClose,
  className,
  children,
  ...rest
}: DialogFrameProps) {
  const dialog = useFocusKept<HTMLDivElement>(busy);
  return (
    <Dialog
      open
      disablePointerDismissal={holdsInput}
      onOpenChange={(_, { event }) => {
        if (!busy && !(event instanceof KeyboardEvent && isComposing(event))) onClose();
      }}
    >
      <DialogContent
        ref={dialog}
        className={classes('flex flex-col text-sm', className)}
        showCloseButton={!busy}
        {...rest}
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          {description && (
            <DialogDescription className="text-pretty">{description}</DialogDescription>
          )}
        </DialogHeader>
        {children}
      </DialogContent>
    </Dialog>
  );
}
