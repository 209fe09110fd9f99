/*
 * Holds the default English texts for the hints dialog: its title, help, file status, buttons and
 * failures. HintsFileEditor picks among them by state, for instance fileFound or fileCreating
 * depending on whether the file exists.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * Names in braces must match the values passed to formatMessage: bold and link are React elements
 * built in Help, filePath is the directory followed by '/.nimbrelhints', and error is text.
 * failedToAccess and failedToSave are not shown alone; useHintsFile keeps the descriptor as its
 * failure, and the dialog formats it and puts it in place of {error} in errorReading. helpText3
 * appears only if isPublished accepts the hints link, and helpTextLink is the text inside that
 * link.
 */
export const hintsMessages = defineMessages({
  dialogTitle: {
    id: 'nimbrelhintsModal.dialogTitle',
    defaultMessage: 'Configure Project Hints (.nimbrelhints)',
  },
  dialogDescription: {
    id: 'nimbrelhintsModal.dialogDescription',
    defaultMessage:
      'Provide additional context about your project to improve communication with Nimbrel',
  },
  helpText1: {
    id: 'nimbrelhintsModal.helpText1',
    defaultMessage:
      '.nimbrelhints is a text file used to provide additional context about your project and improve the communication with Nimbrel.',
  },
  helpText2: {
    id: 'nimbrelhintsModal.helpText2',
    defaultMessage:
      "Please make sure {bold} extension is enabled in the extensions page. This extension is required to use .nimbrelhints. You'll need to restart your session for .nimbrelhints updates to take effect.",
  },
  helpText3: {
    id: 'nimbrelhintsModal.helpText3',
    defaultMessage: 'See {link} for more information.',
  },
  helpTextLink: { id: 'nimbrelhintsModal.helpTextLink', defaultMessage: 'using .nimbrelhints' },
  developer: { id: 'nimbrelhintsModal.developer', defaultMessage: 'Developer' },
  errorReading: {
    id: 'nimbrelhintsModal.errorReading',
    defaultMessage: 'Error reading .nimbrelhints file: {error}',
  },
  fileFound: {
    id: 'nimbrelhintsModal.fileFound',
    defaultMessage: '.nimbrelhints file found at: {filePath}',
  },
  fileCreating: {
    id: 'nimbrelhintsModal.fileCreating',
    defaultMessage: 'Creating new .nimbrelhints file at: {filePath}',
  },
  placeholder: {
    id: 'nimbrelhintsModal.placeholder',
    defaultMessage: 'Enter project hints here...',
  },
  savedSuccessfully: {
    id: 'nimbrelhintsModal.savedSuccessfully',
    defaultMessage: 'Saved successfully',
  },
  close: { id: 'nimbrelhintsModal.close', defaultMessage: 'Close' },
  saving: { id: 'nimbrelhintsModal.saving', defaultMessage: 'Saving...' },
  save: { id: 'nimbrelhintsModal.save', defaultMessage: 'Save' },
  failedToAccess: {
    id: 'nimbrelhintsModal.failedToAccess',
    defaultMessage: 'Failed to access .nimbrelhints file',
  },
  failedToSave: {
    id: 'nimbrelhintsModal.failedToSave',
    defaultMessage: 'Failed to save .nimbrelhints file',
  },
});
