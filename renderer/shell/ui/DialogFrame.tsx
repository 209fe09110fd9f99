import { type ComponentProps, type ReactNode, useLayoutEffect, useRef } from 'react';
import { classes } from '../classes.ts';
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from './Dialog.tsx';
import { isComposing } from './keys.ts';

interface DialogFrameProps extends Pick<
  ComponentProps<typeof DialogContent>,
  'className' | 'overlayClassName' | 'initialFocus' | 'closeLabel'
> {
  title: ReactNode;
  description?: ReactNode;
  /** Nothing closes it meanwhile. */
  busy?: boolean;
  /** A click beside it would throw away what was typed, so it does not close it. */
  holdsInput?: boolean;
  onClose: () => void;
  children: ReactNode;
}

/** A control loses the focus while it is disabled. It gets it back, or the dialog if it is gone. */
function useFocusKept(busy: boolean) {
  const dialog = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (!busy) return;
    const [focused, popup] = [document.activeElement, dialog.current];
    return () =>
      // Only after this drawing is the control enabled again.
      queueMicrotask(() => {
        if (focused instanceof HTMLElement && focused.isConnected) focused.focus();
        if (popup?.isConnected && !popup.contains(document.activeElement)) popup.focus();
      });
  }, [busy]);
  return dialog;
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
  const dialog = useFocusKept(busy);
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
