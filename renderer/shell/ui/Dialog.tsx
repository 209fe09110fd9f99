/*
 * Wraps the Base UI dialog in the look of the shell. `Dialog` holds the open state, and
 * `DialogContent` puts overlay and panel into a portal, with the children inside a `PartBoundary`.
 * The overlay also reports the open dialog to `openDialogs.ts`, the module `BackButton` consults
 * before it acts on a side button. Header, footer, title and description are styled parts for the
 * caller to arrange.
 */
import { Dialog as BaseDialog } from '@base-ui/react/dialog';
import { X } from 'lucide-react';
import { type ComponentProps, useEffect } from 'react';
import { classes } from '../classes.ts';
import { PartBoundary } from '../failures/PartBoundary.tsx';
import { defineMessages, useIntl } from '../i18n.ts';
import { tellDialogOpened } from './openDialogs.ts';

const messages = defineMessages({ close: { id: 'dialog.close', defaultMessage: 'Close' } });

/**
 * Base UI also accepts a function as `className`; narrowing it to a string lets `classes` join it
 * with the defaults.
 */
type WithClass<Props> = Omit<Props, 'className'> & { className?: string | undefined };

export const Dialog = BaseDialog.Root;
export const DialogTrigger = BaseDialog.Trigger;
export const DialogPortal = BaseDialog.Portal;
export const DialogClose = BaseDialog.Close;

export function DialogOverlay({
  className,
  ...rest
}: WithClass<ComponentProps<typeof BaseDialog.Backdrop>>) {
  // Handed over as the effect itself: it runs once on mount, and a function it returns is the
  // cleanup on unmount. A dialog built without this overlay is not reported from here.
  useEffect(tellDialogOpened, []);
  return (
    <BaseDialog.Backdrop
      data-slot="dialog-overlay"
      // The layer also lies over another dialog: a press on it closes the upper one.
      forceRender
      // The focus stays in the dialog: from nowhere, Escape would also close the dialogs under it.
      onMouseDown={(event) => event.preventDefault()}
      className={classes(
        'ov-no-drag fixed inset-0 z-50 bg-black/35 backdrop-blur-[2px] transition-opacity duration-150',
        'data-ending-style:opacity-0 data-starting-style:opacity-0 motion-reduce:transition-none',
        className,
      )}
      {...rest}
    />
  );
}

type DialogContentProps = WithClass<ComponentProps<typeof BaseDialog.Popup>> & {
  /**
   * Goes to the overlay, since `className` styles the panel. A dialog that changes its layer needs
   * both.
   */
  overlayClassName?: string;
  showCloseButton?: boolean;
  closeLabel?: string | undefined;
};

/** The centred panel of a dialog with the dimming layer under it. */
export function DialogContent({
  className,
  overlayClassName,
  showCloseButton = true,
  closeLabel,
  children,
  ...rest
}: DialogContentProps) {
  const { formatMessage } = useIntl();
  // Serves as the tooltip and as the hidden text that names the icon button.
  const closeText = closeLabel ?? formatMessage(messages.close);
  // The close button stands beside `PartBoundary`, not in it, so it does not depend on how the
  // children render. `rest` lands on the popup, which is how `initialFocus` and `ref` get there.
  return (
    <DialogPortal>
      <DialogOverlay className={overlayClassName} />
      <BaseDialog.Popup
        data-slot="dialog-content"
        className={classes(
          // Placed by the layout: a translation would smear the lines of a dialog of an odd height.
          'ov-no-drag fixed inset-0 z-50 grid place-self-center max-h-[calc(100vh-2rem)] w-full max-w-[calc(100%-2rem)] gap-4',
          'overflow-y-auto rounded-2xl border bg-background-primary p-6 text-text-primary shadow-lg outline-none sm:max-w-lg',
          'transition-[opacity,scale] duration-150 ease-out motion-reduce:transition-none',
          'data-ending-style:scale-95 data-ending-style:opacity-0 data-starting-style:scale-95 data-starting-style:opacity-0',
          className,
        )}
        {...rest}
      >
        <PartBoundary>{children}</PartBoundary>
        {showCloseButton && (
          <DialogClose
            className="absolute top-4 right-4 grid size-8 place-items-center rounded-md text-text-secondary hover:bg-background-secondary hover:text-text-primary"
            title={closeText}
          >
            <X className="size-4" strokeWidth={1.75} aria-hidden />
            <span className="sr-only">{closeText}</span>
          </DialogClose>
        )}
      </BaseDialog.Popup>
    </DialogPortal>
  );
}

export function DialogHeader({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="dialog-header"
      className={classes('flex flex-col gap-1 text-center sm:text-left', className)}
      {...rest}
    />
  );
}

/**
 * In a narrow window the buttons stack in reverse, so the last one given is on top; from `sm` on
 * they stand in a row at the right.
 */
export function DialogFooter({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="dialog-footer"
      className={classes('flex flex-col-reverse gap-2 sm:flex-row sm:justify-end', className)}
      {...rest}
    />
  );
}

/**
 * The right padding keeps a long title clear of the close button. That button covers 16 to 48 px
 * from the panel's edge; the text ends at 24 + 32 = 56 px.
 */
export function DialogTitle({
  className,
  ...rest
}: WithClass<ComponentProps<typeof BaseDialog.Title>>) {
  return (
    <BaseDialog.Title
      data-slot="dialog-title"
      className={classes('pr-8 text-lg leading-6 font-semibold', className)}
      {...rest}
    />
  );
}

/**
 * Base UI links title and description to the popup for screen readers, so plain elements in their
 * place would lose that.
 */
export function DialogDescription({
  className,
  ...rest
}: WithClass<ComponentProps<typeof BaseDialog.Description>>) {
  return (
    <BaseDialog.Description
      data-slot="dialog-description"
      className={classes('text-sm text-text-secondary', className)}
      {...rest}
    />
  );
}
