/*
 * Asks a question with a confirm and a cancel button, in a dialog whose state belongs to the
 * caller. Neither button closes it: they call `onConfirm` or `onCancel`, and the modal goes when
 * `isOpen` turns false. In between, `isSubmitting` locks both buttons and holds off dismissal.
 */
import { CircleHelp, TriangleAlert } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { defineMessages, useIntl } from '../i18n.ts';
import { isComposing } from './keys.ts';
import { Button } from './Button.tsx';
import { Dialog, DialogContent, DialogDescription, DialogTitle } from './Dialog.tsx';

const confirmationModalMessages = defineMessages({
  processing: { id: 'confirmationModal.processing', defaultMessage: 'Processing...' },
  defaultConfirm: { id: 'confirmationModal.defaultConfirm', defaultMessage: 'Yes' },
  defaultCancel: { id: 'confirmationModal.defaultCancel', defaultMessage: 'No' },
});

interface ConfirmationModalProps {
  isOpen: boolean;
  title: ReactNode;
  message: ReactNode;
  /**
   * Drawn under the message; a falsy value leaves its box out.
   */
  detail?: ReactNode;
  onConfirm: () => void;
  onCancel: () => void;
  confirmLabel?: string;
  cancelLabel?: string;
  /** Stands on the confirm button while the answer is carried out. */
  submittingLabel?: string;
  /**
   * The caller has to set it back when the work fails, or the question can be neither answered nor
   * dismissed.
   */
  isSubmitting?: boolean;
  confirmVariant?: 'default' | 'destructive';
}

/** A question that stays open while its answer is carried out. */
export function ConfirmationModal({
  isOpen,
  title,
  message,
  detail,
  onConfirm,
  onCancel,
  confirmLabel,
  cancelLabel,
  submittingLabel,
  isSubmitting = false,
  confirmVariant = 'default',
}: ConfirmationModalProps) {
  const { formatMessage } = useIntl();
  // Takes the first focus, so an Enter pressed out of habit cancels instead of confirming.
  const cancelButton = useRef<HTMLButtonElement>(null);
  // One flag picks the icon and the `data-tone`, so the two cannot disagree.
  const danger = confirmVariant === 'destructive';
  const Icon = danger ? TriangleAlert : CircleHelp;
  // Overlay and panel take layers 12000 and 12001, above the 50 that `Dialog.tsx` gives its
  // dialogs by default. Raise them together, or the panel ends up under its own dimming.
  return (
    <Dialog
      open={isOpen}
      disablePointerDismissal
      onOpenChange={(_, { event }) => {
        // While an input method is composing, Escape belongs to the composition and must not
        // dismiss the question. Presses beside the panel are already ruled out by
        // `disablePointerDismissal`.
        if (isSubmitting || (event instanceof KeyboardEvent && isComposing(event))) return;
        onCancel();
      }}
    >
      <DialogContent
        className="ov-prompt z-[12001] gap-0 pb-4 sm:max-w-[440px]"
        overlayClassName="z-[12000]"
        data-tone={danger ? 'danger' : 'default'}
        showCloseButton={false}
        initialFocus={cancelButton}
      >
        <div className="ov-prompt-body">
          <div className="ov-prompt-icon">
            <Icon size={21} strokeWidth={1.9} aria-hidden />
          </div>
          <DialogTitle className="ov-prompt-title">{title}</DialogTitle>
          <DialogDescription className="ov-prompt-message" render={<div />}>
            {message}
          </DialogDescription>
          {detail && <div className="ov-prompt-detail">{detail}</div>}
        </div>
        <div className="ov-prompt-actions">
          <Button
            ref={cancelButton}
            variant="outline"
            className="ov-prompt-action"
            disabled={isSubmitting}
            onClick={onCancel}
          >
            {cancelLabel ?? formatMessage(confirmationModalMessages.defaultCancel)}
          </Button>
          <Button
            variant={confirmVariant}
            className="ov-prompt-action ov-prompt-primary"
            disabled={isSubmitting}
            onClick={onConfirm}
          >
            {isSubmitting
              ? (submittingLabel ?? formatMessage(confirmationModalMessages.processing))
              : (confirmLabel ?? formatMessage(confirmationModalMessages.defaultConfirm))}
          </Button>
        </div>
      </DialogContent>
    </Dialog>
  );
}
