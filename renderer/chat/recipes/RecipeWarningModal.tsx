import { useRef } from 'react';
import { showHiddenInText } from '../../../shared/hiddenCharacters.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../shell/ui/Dialog.tsx';

const recipeWarningModalMessages = defineMessages({
  securityWarningTitle: {
    id: 'recipeWarningModal.securityWarningTitle',
    defaultMessage: '⚠️ Security Warning',
  },
  newRecipeWarningTitle: {
    id: 'recipeWarningModal.newRecipeWarningTitle',
    defaultMessage: '⚠️ New Recipe Warning',
  },
  firstTimeDescription: {
    id: 'recipeWarningModal.firstTimeDescription',
    defaultMessage: "You are about to execute a recipe that you haven't run before. ",
  },
  trustSource: {
    id: 'recipeWarningModal.trustSource',
    defaultMessage: 'Only proceed if you trust the source of this recipe.',
  },
  hiddenCharsWarning: {
    id: 'recipeWarningModal.hiddenCharsWarning',
    defaultMessage:
      'This recipe contains hidden characters that will be ignored for your safety, as they could be used for malicious purposes.',
  },
  recipePreview: { id: 'recipeWarningModal.recipePreview', defaultMessage: 'Recipe Preview:' },
  titleLabel: { id: 'recipeWarningModal.titleLabel', defaultMessage: 'Title:' },
  descriptionLabel: { id: 'recipeWarningModal.descriptionLabel', defaultMessage: 'Description:' },
  instructionsLabel: {
    id: 'recipeWarningModal.instructionsLabel',
    defaultMessage: 'Instructions:',
  },
  cancel: { id: 'recipeWarningModal.cancel', defaultMessage: 'Cancel' },
  trustAndExecute: {
    id: 'recipeWarningModal.trustAndExecute',
    defaultMessage: 'Trust and Execute',
  },
});

interface RecipeWarningModalProps {
  isOpen: boolean;
  onConfirm: () => void;
  onCancel: () => void;
  recipeDetails: {
    readonly title: string;
    readonly description: string;
    readonly instructions?: string | null | undefined;
  };
  /** The recipe holds characters that nobody sees. */
  hasSecurityWarnings?: boolean;
}

/** Asks whether a recipe that never ran here is to be trusted. */
export function RecipeWarningModal({
  isOpen,
  onConfirm,
  onCancel,
  recipeDetails: { title, description, instructions },
  hasSecurityWarnings = false,
}: RecipeWarningModalProps) {
  const { formatMessage } = useIntl();
  const cancelButton = useRef<HTMLButtonElement>(null);
  const firstTime = formatMessage(recipeWarningModalMessages.firstTimeDescription).trim();
  // A full-width stop brings its own space.
  const gap = firstTime.endsWith('。') ? '' : ' ';
  return (
    <Dialog
      open={isOpen}
      disablePointerDismissal
      onOpenChange={(_, { reason }) => {
        if (reason !== 'escape-key' && reason !== 'outside-press') onCancel();
      }}
    >
      <DialogContent
        showCloseButton={false}
        initialFocus={cancelButton}
        className="flex max-h-[80vh] w-auto max-w-[80vw] min-w-[min(440px,80vw)] flex-col overflow-hidden sm:max-w-[80vw]"
      >
        <DialogTitle>
          {formatMessage(
            hasSecurityWarnings
              ? recipeWarningModalMessages.securityWarningTitle
              : recipeWarningModalMessages.newRecipeWarningTitle,
          )}
        </DialogTitle>
        <DialogDescription>
          {!hasSecurityWarnings && firstTime + gap}
          {formatMessage(recipeWarningModalMessages.trustSource)}
        </DialogDescription>
        {hasSecurityWarnings && (
          <p className="rounded-md border border-border-warning/55 bg-attention px-3 py-2 text-sm text-text-warning">
            {formatMessage(recipeWarningModalMessages.hiddenCharsWarning)}
          </p>
        )}
        <div className="grid min-h-0 gap-2 overflow-y-auto rounded-lg border bg-background-secondary px-4 py-3 text-sm">
          <b>{formatMessage(recipeWarningModalMessages.recipePreview)}</b>
          {title && (
            <p>
              <b>{formatMessage(recipeWarningModalMessages.titleLabel)}</b>{' '}
              {showHiddenInText(title)}
            </p>
          )}
          {description && (
            <p>
              <b>{formatMessage(recipeWarningModalMessages.descriptionLabel)}</b>{' '}
              {showHiddenInText(description)}
            </p>
          )}
          {instructions && (
            <div>
              <b>{formatMessage(recipeWarningModalMessages.instructionsLabel)}</b>
              {/* As the agent reads them: formatted text would leave comments and the like out. */}
              <p className="text-xs leading-5 whitespace-pre-wrap">
                {showHiddenInText(instructions)}
              </p>
            </div>
          )}
        </div>
        <div className="flex justify-end gap-2">
          <Button ref={cancelButton} variant="outline" onClick={onCancel}>
            {formatMessage(recipeWarningModalMessages.cancel)}
          </Button>
          <Button onClick={onConfirm}>
            {formatMessage(recipeWarningModalMessages.trustAndExecute)}
          </Button>
        </div>
      </DialogContent>
    </Dialog>
  );
}
