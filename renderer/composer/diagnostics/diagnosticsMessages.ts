/*
 * Holds the texts of the diagnostics dialog with their English defaults. The dialog picks some of
 * them by situation: the long description mentions filing a bug and is shown when there is an
 * issue tracker, the short one when there is none. Each action has a label, a text for while it
 * runs, and a title and message for its failure. The dialog formats them only when it renders or
 * reports an error.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * The ids do more than name texts: the dialog also uses those of the listed contents and of the
 * button labels as React keys, so they must stay distinct. The `diagnosticsError` pair belongs to
 * the download and the `systemInfoError` pair to the bug report. A change to what the report
 * contains has to be reflected in the four content entries.
 */
export const diagnosticsMessages = defineMessages({
  reportProblem: { id: 'diagnosticsModal.reportProblem', defaultMessage: 'Report a Problem' },
  description: {
    id: 'diagnosticsModal.description',
    defaultMessage:
      'You can download a diagnostics JSON report to share with the team, or file a bug directly on GitHub with your system details pre-filled. A diagnostics report contains the following:',
  },
  contents: {
    id: 'diagnosticsModal.contents',
    defaultMessage: 'A diagnostics report contains the following:',
  },
  systemInfo: { id: 'diagnosticsModal.systemInfo', defaultMessage: 'Basic system info' },
  sessionMessages: {
    id: 'diagnosticsModal.sessionMessages',
    defaultMessage: 'Your current session messages',
  },
  logFiles: { id: 'diagnosticsModal.logFiles', defaultMessage: 'Recent log files' },
  configSettings: {
    id: 'diagnosticsModal.configSettings',
    defaultMessage: 'Configuration settings',
  },
  sensitiveWarning: {
    id: 'diagnosticsModal.sensitiveWarning',
    defaultMessage:
      'If your session contains sensitive information, do not share the diagnostics file publicly.',
  },
  attachHint: {
    id: 'diagnosticsModal.attachHint',
    defaultMessage: 'If you file a bug, consider attaching the diagnostics report to it.',
  },
  cancel: { id: 'diagnosticsModal.cancel', defaultMessage: 'Cancel' },
  downloading: { id: 'diagnosticsModal.downloading', defaultMessage: 'Downloading...' },
  download: { id: 'diagnosticsModal.download', defaultMessage: 'Download' },
  opening: { id: 'diagnosticsModal.opening', defaultMessage: 'Opening...' },
  fileBug: { id: 'diagnosticsModal.fileBug', defaultMessage: 'File Bug on GitHub' },
  diagnosticsErrorTitle: {
    id: 'diagnosticsModal.diagnosticsErrorTitle',
    defaultMessage: 'Diagnostics Error',
  },
  diagnosticsErrorMsg: {
    id: 'diagnosticsModal.diagnosticsErrorMsg',
    defaultMessage: 'Failed to download diagnostics report',
  },
  systemInfoErrorTitle: { id: 'diagnosticsModal.systemInfoErrorTitle', defaultMessage: 'Error' },
  systemInfoErrorMsg: {
    id: 'diagnosticsModal.systemInfoErrorMsg',
    defaultMessage: 'Failed to get system information',
  },
  warning: { id: 'diagnosticsModal.warning', defaultMessage: 'Warning:' },
});
