/*
 * Holds the translatable texts of the local app list, each with an id and an English default.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * Texts with braces need their value from the caller: `deleteConfirm` takes `name`, `errorPrefix`
 * takes `error`, and "no answer" becomes "Error: no answer". `deleteApp` serves as dialog title,
 * confirm label and button label, so its wording must suit all three. The browser test finds
 * elements by several of these defaults and must change with them.
 */
export const appsMessages = defineMessages({
  retry: { id: 'appsView.retry', defaultMessage: 'Retry' },
  importApp: { id: 'appsView.importApp', defaultMessage: 'Import App' },
  loading: { id: 'appsView.loading', defaultMessage: 'Loading apps...' },
  noAppsTitle: { id: 'appsView.noAppsTitle', defaultMessage: 'No apps available' },
  noAppsDescription: {
    id: 'appsView.noAppsDescription',
    defaultMessage:
      'Open a chat and ask Orvane for the app you want to have. It can build one for you and that will appear here. Or if somebody shared an app, you can import it using the button above.',
  },
  customApp: { id: 'appsView.customApp', defaultMessage: 'Custom app' },
  launch: { id: 'appsView.launch', defaultMessage: 'Launch' },
  retiredChatApp: { id: 'appsView.retiredChatApp', defaultMessage: 'Chat app retired' },
  retiredChatAppDetail: {
    id: 'appsView.retiredChatAppDetail',
    defaultMessage: 'We removed this feature because MCP sampling is no longer supported.',
  },
  deleteConfirm: {
    id: 'appsView.deleteConfirm',
    defaultMessage: 'Delete "{name}"? This cannot be undone.',
  },
  deleteApp: { id: 'appsView.deleteApp', defaultMessage: 'Delete app' },
  errorPrefix: { id: 'appsView.errorPrefix', defaultMessage: 'Error: {error}' },
});
